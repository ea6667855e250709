import { followCallStates } from './state/follow-calls.ts';

/** What the window does about calls from its start on, whatever it shows. */
export function startCalls(): void {
  followCallStates();
}
