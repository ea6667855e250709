import type { Message } from '../records/message.ts';
import { isExternalAgentId, isPersonLike } from './external-ids.ts';

type Authored = Pick<Message, 'authorId' | 'authorKind'>;

export function isPersonTextLine(line: Pick<Message, 'authorKind' | 'kind'>): boolean {
  return line.authorKind === 'human' && line.kind === 'text';
}

export function isAgentTextLine(line: Pick<Message, 'authorKind' | 'kind'>): boolean {
  return line.authorKind === 'agent' && line.kind === 'text';
}

/** Written by the owner, a colleague or an outside contact. */
export function isByPersonLike({ authorId, authorKind }: Authored): boolean {
  return authorKind === 'human' || (authorKind === 'external' && !isExternalAgentId(authorId));
}

/** An agent cannot name a person and stay silent. */
export function agentLineSilent(silentAsked: boolean | undefined, mentions: readonly string[]): boolean {
  return silentAsked === true && !mentions.some(isPersonLike);
}

/** What a note tells agents of an earlier line. Its details have that line's id under this name. */
export const lineChanges = ['edited', 'deleted'] as const;
export type LineChange = (typeof lineChanges)[number];

/** The note that tells agents that an earlier line was edited or deleted. */
export function isEditNote(line: Pick<Message, 'kind' | 'meta'>): boolean {
  return changedLineOf(line) !== undefined;
}

/** The id of the line that was edited or deleted, when this is a note of that. */
export function changedLineOf(line: Pick<Message, 'kind' | 'meta'>): string | undefined {
  const details = (line.kind === 'status' && line.meta.status?.details) || {};
  return lineChanges.map((change) => details[change]).find((id) => typeof id === 'string');
}

/** The id of the deleted line whose place this note holds. */
export function tombstoneOf(line: Pick<Message, 'kind' | 'meta'>): string | undefined {
  const id = line.kind === 'status' ? line.meta.status?.details?.tombstone : undefined;
  return typeof id === 'string' ? id : undefined;
}

/** A status line that tells how a task got on. Earlier versions had more such words. */
export function isOfTask({ meta }: Pick<Message, 'meta'>): boolean | undefined {
  return meta.status?.type.startsWith('task_');
}

/** Stands in a task's room in place of a quote that not everybody there may read. */
export const quoteHiddenText = 'Asked in another chat – the words stay there.';
