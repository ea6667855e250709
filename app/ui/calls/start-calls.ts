import { fetchCode } from '../foundation/link/fetch-code.ts';
import { readLocal } from '../foundation/storage/local-store.ts';
import { startRings } from './rings/start-rings.ts';
import { liveCalls } from './state/call-store.ts';
import { followCallStates } from './state/follow-calls.ts';

let started = false;

/** What the window does about calls from its start on, whatever it shows. */
export function startCalls(): void {
  if (started) return;
  started = true;
  const follow = () => {
    followCallStates();
    startRings();
  };
  if (!readLocal('tamsel.demoCalls')) follow();
  else
    fetchCode(
      () => import('./demo/demo-calls.ts'),
      async ({ startDemoCalls }) => {
        startDemoCalls();
        // A header may have asked for the real ones already.
        await liveCalls.reload();
        follow();
      },
    );
}
