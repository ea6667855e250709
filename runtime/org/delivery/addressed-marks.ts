// Which lines of people were meant for an agent, and which of these it has answered: the end of its turn looks here.
import { isByPersonLike } from '../../../common/chats/line-rules.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

type Needs = Pick<Services, 'log' | 'kv'>;

/** The names under which the marks are stored. */
type Mark = 'addressed' | 'replied';

const maxMarks = 64;

export function markAddressed(services: Services, line: Message, agentIds: readonly string[]): void {
  const { conversationId, seq } = line;
  if (!isByPersonLike(line) || seq <= 0) return;
  for (const agentId of agentIds)
    if (agentId !== line.authorId) mark(services, 'addressed', agentId, conversationId, [seq]);
}

export function addressedSeqs(services: Needs, agentId: string, chatId: string): Set<number> {
  return marked(services, 'addressed', agentId, chatId);
}

/** The agent has said something to these lines that was written after it had read them. */
export function markReplied(
  services: Needs & Pick<Services, 'clock'>,
  agentId: string,
  chatId: string,
  seqs: readonly number[],
): void {
  mark(services, 'replied', agentId, chatId, seqs);
}

export function repliedSeqs(services: Needs, agentId: string, chatId: string): Set<number> {
  return marked(services, 'replied', agentId, chatId);
}

function mark(
  services: Needs & Pick<Services, 'clock'>,
  kind: Mark,
  agentId: string,
  chatId: string,
  seqs: readonly number[],
): void {
  guarded(services.log, `${kind} mark failed`, () => {
    const before = marked(services, kind, agentId, chatId);
    const added = seqs.filter((seq) => !before.has(seq));
    if (added.length === 0) return;
    const newest = [...before, ...added].sort((a, b) => a - b).slice(-maxMarks);
    services.kv.set(kind, `${agentId}\0${chatId}`, newest, services.clock.now());
  });
}

function marked(services: Needs, kind: Mark, agentId: string, chatId: string): Set<number> {
  const stored = guarded(services.log, `${kind} marks not read`, () => services.kv.get(kind, `${agentId}\0${chatId}`));
  return new Set(Array.isArray(stored) ? stored.filter(Number.isInteger) : []);
}
