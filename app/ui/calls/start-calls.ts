import { startRings } from './rings/start-rings.ts';
import { followCallStates } from './state/follow-calls.ts';

let started = false;

/** What the window does about calls from its start on, whatever it shows. */
export function startCalls(): void {
  if (started) return;
  started = true;
  followCallStates();
  startRings();
}
