import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { plainTextMax } from '../../../common/methods/texts.ts';
import type { TextEntry } from '../../../common/records/text-entry.ts';
import { mergeSeparate } from '../../../common/text/merge-edits.ts';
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

/** Where the shipped text behind an entry came from, and its version. */
export function shippedFacts({ texts }: Services, path: string): Pick<TextEntry, 'from' | 'v'> {
  const standard = texts.standard(path);
  return standard ? { from: standard.from, v: standard.v } : {};
}
