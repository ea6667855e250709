// Behind a note's source stands from whom its words are, which decides who may hear of it: "run:run_1|message:1.1.7|own". So
// it goes wherever the note goes: into older versions, to the owner's other PCs, through a backup. Ids in it move with a merge.
import { attempt } from '../attempt.ts';
import { humanId } from '../ids.ts';
import type { KnowledgeItem } from './knowledge.ts';

const separator = '|';
export const mostMarks = 24;

/** The owner's affairs, or what an agent found out while it worked for them. */
export const ownersMark = 'own';
/** Written past the app, by the owner's hand, a command or a coding agent: the owner has still to say who may hear of it. */
export const handMark = 'hand';
/** The owner has shared all that the marks before it are about. */
export const sharedMark = 'shared';

/** Of a chat's line: whoever reads that line may hear of the note. */
export function messageMark(messageId: string): string {
  return `message:${messageId}`;
}

/** What a turn for others learned from them, without a line that it named. */
export function peopleMark(ids: readonly string[]): string {
  return `for:${ids.map(encodeURIComponent).join(',')}`;
}

/** A mark taken apart. One from before notes had marks is the run or chat that the note came from. */
export function readMark(mark: string): { kind: string; id: string; people: string[] } {
  const [, kind = '', id = ''] = /^([^:]*):?(.*)$/s.exec(mark) ?? [];
  return { kind, id, people: kind === 'for' ? id.split(',').map(decoded) : [] };
}

function decoded(text: string): string {
  return attempt(() => decodeURIComponent(text)) ?? text;
}

export function withMarks(source: string, marks: readonly string[]): string {
  return [plainSource(source), ...marks].join(separator);
}

/** What an agent names as the source. With the sign before marks in it, an address would end there; so it leads to the same page. */
export function sourceAsGiven(text: string): string {
  return text.replaceAll(separator, '%7C');
}

/** As agents and people read it. */
export function plainSource(source: string): string {
  return source.split(separator, 1)[0] ?? '';
}

export function isMarked(source = ''): boolean {
  return source.includes(separator);
}

type Origin = { source?: string; by?: string };

/**
 * Never empty. A note without marks is the person's own file, which they put there for whoever reads that folder, or an
 * agent's from an older version.
 */
export function marksOf({ source = '', by = humanId }: Origin): string[] {
  const [origin = '', ...marks] = source.split(separator);
  if (marks.length > 0) return marks;
  if (by === humanId) return [sharedMark];
  return [/(?:^|[ :])((?:run|chat):\S+)$/.exec(origin)?.[1] ?? 'unknown'];
}

export function marksOfItem({
  source: { kind, ref },
  createdBy,
}: Pick<KnowledgeItem, 'source' | 'createdBy'>): string[] {
  return marksOf({ source: ref ? `${kind}:${ref}` : kind, by: createdBy });
}

/** Those that still count: all that came after the owner shared the note. */
export function openMarks(marks: readonly string[]): string[] {
  return marks.slice(marks.lastIndexOf(sharedMark) + 1);
}

/** Something came into the note after the owner had shared it. */
export function isAddedTo(marks: readonly string[]): boolean {
  const open = openMarks(marks);
  return open.length > 0 && open.length < marks.length;
}

/** Of a note that was written on: what stood there may still be in it. `fewer` leaves out what decides nothing. */
export function joinedMarks(
  old: readonly string[],
  next: readonly string[],
  fewer: (marks: string[]) => string[],
): string[] {
  const covered = old.slice(0, old.length - openMarks(old).length);
  return [...covered.slice(-mostMarks), ...fewer([...new Set([...openMarks(old), ...next])])];
}
