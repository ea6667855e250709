import type { Message } from '../../../../../../common/records/message.ts';

type Said = Pick<Message, 'id' | 'authorId' | 'authorKind' | 'kind' | 'body'>;

/**
 * Whether the agent that finished a task tells its outcome around that line, before the person says more. Shorter words
 * only point at it.
 */
export function isOutcomeSaid(summary: string, lines: readonly Said[], end: Pick<Said, 'id' | 'authorId'>): boolean {
  const at = lines.findIndex(({ id }) => id === end.id);
  const isPerson = ({ authorKind, kind }: Said) => authorKind === 'human' && kind === 'text';
  const next = lines.findIndex((line, index) => index > at && isPerson(line));
  const around = lines.slice(lines.slice(0, at).findLastIndex(isPerson) + 1, next < 0 ? undefined : next);
  const said = around.filter(({ authorId, kind }) => authorId === end.authorId && kind === 'text');
  return said.some(({ body }) => body.trim().length >= summary.trim().length);
}
