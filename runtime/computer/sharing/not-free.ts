import type { Presence } from '../../../common/desktop/hands.ts';
import { type ErrorData, OstrelError } from '../../../common/errors.ts';

const whys = new WeakMap<object, string>();

/** Why the mouse and the keyboard are not free, when that is what an error says: "the person is using the PC". */
export function whyNotFree(error: unknown): string | undefined {
  return error instanceof Error ? whys.get(error) : undefined;
}

export function notFree(
  why: string,
  { code, message, ...more }: Pick<ErrorData, 'code' | 'message' | 'retryAfterMs' | 'details'>,
): OstrelError {
  const error = new OstrelError(code, message, more);
  whys.set(error, why);
  return error;
}

const personWhy = 'the person is using the PC';
const waitMs = 5000;

/** With `wheel`, the person's touch ended a scroll on its way. */
export function personBusyError(wheel?: { turned: number; planned: number }): OstrelError {
  const message = wheel
    ? `The person is using the computer – the scroll stopped after ${wheel.turned} of ${wheel.planned} wheel notches, which stay scrolled. I wait a few seconds, re-observe the view, and scroll only what is still missing.`
    : 'The person is using the computer – retrying later. I wait a few seconds, re-observe, and continue when my target is still valid.';
  return notFree(personWhy, {
    code: 'conflict',
    message,
    retryAfterMs: waitMs,
    ...(wheel && { details: { wheel } }),
  });
}

const restMs = 2000;
/** The two times are not read at once. */
const slackMs = 150;

/** Fails while the person uses the PC. What agents did last is no sign of them. */
export function checkPersonRests({ idleMs, injectedAgoMs = Infinity, idleUnknown }: Presence): void {
  if (idleMs === undefined && idleUnknown) {
    throw notFree('this PC cannot tell whether the person is using it', {
      code: 'unavailable',
      message:
        'This PC cannot tell whether the person is using it (its desktop gives no idle time), so agents do not use its mouse or keyboard. Element actions (computer.act) still work.',
    });
  }
  if (idleMs !== undefined && idleMs < restMs && idleMs + slackMs < injectedAgoMs) throw personBusyError();
}
