import { OstrelError } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';

const nothing = 'Nothing was recorded';

/** What an agent reads when the person's input was not recorded; nothing for a failure that says enough itself. */
export function whyNotRecorded(error: unknown, isStopped: boolean): string | undefined {
  if (isStopped) {
    return `My task stopped while the person was recording (a new message or another call ended it), not the person. ${nothing}.`;
  }
  if (!(error instanceof OstrelError)) return undefined;
  const message = firstChars(error.message, 300);
  switch (error.code) {
    case 'cancelled':
      if (/tapped ✕/.test(message)) return `The person tapped ✕. ${nothing}.`;
      if (/^cancelled\.?$/i.test(message)) {
        return `The recording was stopped by the task or the link, not by the person. ${nothing}.`;
      }
      return `${message} ${nothing}.`;
    case 'timeout': {
      const [why = 'No Start or Stop within 90 s.'] = /No (?:Start|Stop) within \d+ s\./.exec(message) ?? [];
      return `${why} ${nothing}; I ask the person once more only if they still want it.`;
    }
    case 'conflict':
      return `${message} I tell the person in one line; nothing was stored.`;
    default:
      return undefined;
  }
}
