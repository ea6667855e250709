import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { plainTextMax } from '../../../common/methods/texts.ts';
import type { TextEntry } from '../../../common/records/text-entry.ts';
import { mergeEdits, mergeSeparate } from '../../../common/text/merge-edits.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import type { Services } from '../../services.ts';

/** Nothing for a text that is null or blank: either removes the copy. */
export function readPlainText(text: string | null): string | undefined {
  if (text !== null && (text.length > plainTextMax || /[^\P{Cc}\t\n\r]/u.test(text))) {
    throwBadRequest(`A text is plain text of at most ${plainTextMax} characters.`);
  }
  return normalizeText(text ?? '').trim() || undefined;
}

/** The sent text with what others have written into the stored one since the sender began. */
export function besideOthers(sent: string | null, over: string | undefined, stored: string): string | null {
  if (sent === null || over === undefined || stored === over) return sent;
  const merged = mergeSeparate(over, sent, stored);
  if (merged !== undefined) return merged;
  throw new OstrelError('conflict', 'The same lines were changed meanwhile. Look at them and save again.');
}

/** The same for what is saved while the person does something else: of lines that both have changed, both stand. */
export function withBoth(sent: string, over: string | undefined, stored: string, max: number): string {
  const both = over === undefined || stored === over ? sent : mergeEdits(over, sent, stored);
  if (both.length <= max || both === sent) return both;
  const message = `Somebody else has written there, too. Both together are too long: at most ${max} characters.`;
  throw new OstrelError('conflict', message);
}

/** Where the shipped text behind an entry came from, and its version. */
export function shippedFacts({ texts }: Services, path: string): Pick<TextEntry, 'from' | 'v'> {
  const standard = texts.standard(path);
  return standard ? { from: standard.from, v: standard.v } : {};
}
