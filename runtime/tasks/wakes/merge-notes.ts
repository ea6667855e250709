import { lastChars } from '../../../common/text/cut-text.ts';
import { isRetryNote } from '../../turns/retry-note.ts';

const maxNote = 4000;
const blankLine = '\n\n';

/** Each paragraph once; of a note that grows too long the newest words stay. */
export function mergeNotes(first: string | undefined, second: string | undefined): string | undefined {
  if (!first) return second;
  if (!second || first.split(blankLine).includes(second)) return first;
  return lastChars(`${first}${blankLine}${second}`, maxNote);
}

export function replaceRetryNote(old: string | undefined, note: string): string {
  const kept = (old ?? '').split(blankLine).filter((paragraph) => paragraph.trim() && !isRetryNote(paragraph));
  return [...kept, note].join(blankLine);
}
