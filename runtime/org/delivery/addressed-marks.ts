// Which lines of people were meant for an agent: the end of its turn looks here for one it has not answered.
import { isByPersonLike } from '../../../common/chats/line-rules.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const namespace = 'addressed';
const maxMarks = 64;

export function markAddressed(services: Services, line: Message, agentIds: readonly string[]): void {
  const { conversationId, seq } = line;
  if (!isByPersonLike(line) || seq <= 0) return;
  guarded(services.log, 'addressed mark failed', () => {
    for (const agentId of agentIds) {
      const seqs = addressedSeqs(services, agentId, conversationId);
      if (agentId === line.authorId || seqs.has(seq)) continue;
      const newest = [...seqs, seq].sort((a, b) => a - b).slice(-maxMarks);
      services.kv.set(namespace, `${agentId}\0${conversationId}`, newest, services.clock.now());
    }
  });
}

export function addressedSeqs(services: Pick<Services, 'log' | 'kv'>, agentId: string, chatId: string): Set<number> {
  const stored = guarded(services.log, 'addressed marks not read', () =>
    services.kv.get(namespace, `${agentId}\0${chatId}`),
  );
  return new Set(Array.isArray(stored) ? stored.filter(Number.isInteger) : []);
}
