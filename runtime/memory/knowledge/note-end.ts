import type { KnowledgeItem } from '../../../common/records/knowledge.ts';

type Ending = Pick<KnowledgeItem, 'validTo'>;

/**
 * When a note ends, or what becomes of the end that it had. No search finds a note that has ended, so whoever writes down what
 * holds now keeps an end only `unless past`; `as before` is for what takes words out.
 */
export type NoteEnd = number | 'never' | 'as before' | 'unless past';

export function nextNoteEnd(old: Ending | undefined, end: NoteEnd, now: number): number | undefined {
  if (typeof end === 'number') return end;
  return end === 'never' || (end === 'unless past' && noteHasEnded(old, now)) ? undefined : old?.validTo;
}

export function noteHasEnded(note: Ending | undefined, now: number): boolean {
  return (note?.validTo ?? Infinity) <= now;
}
