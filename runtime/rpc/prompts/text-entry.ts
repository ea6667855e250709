import { throwBadRequest } from '../../../common/errors.ts';
import { plainTextMax } from '../../../common/methods/texts.ts';
import type { TextEntry } from '../../../common/records/text-entry.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import type { Services } from '../../services.ts';

/** Nothing for a text that is null or blank: either removes the copy. */
export function readPlainText(text: string | null): string | undefined {
  if (text !== null && (text.length > plainTextMax || /[^\P{Cc}\t\n\r]/u.test(text))) {
    throwBadRequest(`A text is plain text of at most ${plainTextMax} characters.`);
  }
  return normalizeText(text ?? '').trim() || undefined;
}

/** Where the shipped text behind an entry came from, and its version. */
export function shippedFacts({ texts }: Services, path: string): Pick<TextEntry, 'from' | 'v'> {
  const standard = texts.standard(path);
  return standard ? { from: standard.from, v: standard.v } : {};
}
