// What an agent reads when a phone's app did not do a step.
import { type ErrorCode, OstrelError } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';

const sent =
  'The step was sent, so it may have run: look at the phone with phone.ui_tree or phone.screenshot before repeating it.';
const readAgain = 'then I read it again.';
const offText =
  'Phone use is off on this phone. The app showed the person a notification "Let the AI use this phone"; one tap opens Android\'s Accessibility settings (an app from outside the Play Store first needs Settings › Apps › Tamsel › ⋮ › Allow restricted settings). I try again once it is on.';
const oldForFiles = 'Shared files need a newer website build of Tamsel on this phone.';
const passedOn: ErrorCode[] = [
  'bad_request',
  'not_found',
  'forbidden',
  'conflict',
  'unavailable',
  'timeout',
  'cancelled',
  'rate_limited',
];

interface SentStep {
  /** It may have changed something on the phone. */
  acts: boolean;
}

export function noAnswer({ acts }: SentStep, ms: number, dropped: boolean): OstrelError {
  const why = dropped
    ? 'its connection to this PC dropped while the step waited.'
    : 'its connection may have dropped, or the system closed the app, or the screen is locked.';
  const next = acts
    ? `${sent} phone.devices shows whether it is connected.`
    : `phone.devices shows whether it is connected; ${readAgain}`;
  return new OstrelError('timeout', `The phone did not answer within ${Math.round(ms / 1000)} s: ${why} ${next}`);
}

export function wentOffline({ acts }: SentStep): OstrelError {
  const next = acts
    ? `${sent} phone.devices shows when it is back.`
    : `phone.devices shows when it is back; ${readAgain}`;
  return new OstrelError('unavailable', `The phone went offline before it answered this step. ${next}`);
}

/** The app's own refusal. Its code "off" says that the person has turned something off. */
export function refusalOf({ code, message = '' }: { code: string; message?: string }, isFile: boolean): OstrelError {
  const text = message.trim();
  const isOff = code === 'off';
  const details = isOff ? { filesOff: true } : undefined;
  const known = isOff ? 'unavailable' : (passedOn.find((one) => one === code) ?? 'conflict');
  const says = (words: string) => new OstrelError(known, words, { details });
  if (isFile && /^phone use is off|phone-use disclosure|unknown step files/i.test(text)) return says(oldForFiles);
  if (isOff && /^(?:phone use is off|$)/i.test(text)) return says(offText);
  return says(firstChars(text, 300) || 'The phone refused this step.');
}

/** An older app does not know the step. */
export async function withNewerApp<T>(op: string, words: string, step: Promise<T>): Promise<T> {
  try {
    return await step;
  } catch (error) {
    const isUnknown = error instanceof Error && error.message.startsWith(`Unknown step ${op}`);
    throw isUnknown ? new OstrelError('unavailable', words) : error;
  }
}
