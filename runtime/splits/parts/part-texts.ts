import { type WaitCause, waitReason } from '../../../common/org/line-waits.ts';
import type { SplitPart } from '../../../common/records/split.ts';
import type { NoRoute } from '../../turns/route/no-route.ts';

// Why a part waits or runs again. It is stored as the part's `error`, from which the next start is told.

export const waitsForPlace =
  'All the parts its agent runs at once (Settings › AI) are running; it starts as soon as one ends.';
export const waitsForAccount = noAccount('a usage limit or an outage');
export const cutByCrash = 'The app stopped while this part ran; it runs once more.';
export const cutByShutdown = 'The runtime stopped while the split ran.';

export const noWorktree = 'got no worktree: ';

const restartNote =
  'My last attempt on this part was cut off (the app restarted). I do the part again; its reads and checks are safe to repeat.';
const accountNote =
  'My last attempt on this part did not start: no account could run it (a usage limit or an outage). I start again now that an account can run it.';

/** What only a person can mend does not pass by itself, as a limit does. */
const mended: readonly WaitCause[] = [
  'keyRefused',
  'signIn',
  'switchedOff',
  'noCredit',
  'atCap',
  'notRunning',
  'chosen',
];

export function whyItWaits({ cause, name, why }: NoRoute): string {
  if (cause === 'paid') return why;
  return mended.includes(cause) ? noAccount(waitReason(cause, { name, why })) : waitsForAccount;
}

function noAccount(reason: string): string {
  return `No account can run it right now (${reason}); it starts again when one can.`;
}

/** The paid-use refusal stands as it came, because it says which setting would help. */
export function isHeld({ error = '' }: Pick<SplitPart, 'error'>): boolean {
  return error.startsWith('No account can run it right now') || error.includes('paid_fallback_off');
}

/** An account or a worktree was not to be had when the part was to start. */
export function lacksMeans(part: Pick<SplitPart, 'error'>): boolean {
  return isHeld(part) || part.error?.includes(noWorktree) === true;
}

/** What the part's next start is told of the last one. */
export function startNote(part: SplitPart): string | undefined {
  if (part.error === cutByCrash || part.error === cutByShutdown) return restartNote;
  return isHeld(part) ? accountNote : undefined;
}
