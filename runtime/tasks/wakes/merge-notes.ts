import { textPortion } from '../../../common/portion.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { isRetryNote } from '../../turns/retry-note.ts';

const maxNote = 12_000;
const shortenedChars = 400;
const blankLine = '\n\n';
const leftOut = /^\[… (\d+) earlier notes? left out/;

/** Each paragraph once. Of notes that grow too long together, the older ones keep their beginning, which says what they are about. */
export function mergeNotes(first: string | undefined, second: string | undefined): string | undefined {
  if (!first) return second;
  if (!second || first.split(blankLine).includes(second)) return first;
  const notes = [...first.split(blankLine), second];
  let length = notes.reduce((sum, note) => sum + note.length + blankLine.length, 0);
  for (const [index, note] of notes.slice(0, -1).entries()) {
    if (length <= maxNote) break;
    notes[index] = shortened(note);
    length -= note.length - (notes[index]?.length ?? 0);
  }
  let dropped = 0;
  while (length > maxNote && notes.length > 1) {
    const [oldest = ''] = notes.splice(0, 1);
    length -= oldest.length + blankLine.length;
    dropped += Number(leftOut.exec(oldest)?.[1] ?? 1);
  }
  const gone = `[… ${countOf(dropped, 'earlier note')} left out: tasks.list and chat.read show what I have to do]`;
  return [...(dropped > 0 ? [gone] : []), ...notes].join(blankLine);
}

function shortened(note: string): string {
  if (note.length <= 2 * shortenedChars) return note;
  const rest = (left: number) => `${left} more characters: tasks.list {id} shows a task whole, chat.read a line`;
  return textPortion(note, shortenedChars, rest);
}

export function replaceRetryNote(old: string | undefined, note: string): string {
  const kept = (old ?? '').split(blankLine).filter((paragraph) => paragraph.trim() && !isRetryNote(paragraph));
  return [...kept, note].join(blankLine);
}
