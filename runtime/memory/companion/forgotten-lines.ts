// What somebody deletes in the memory was said in some line, perhaps in several chats, and was quoted in answers. A companion
// that begins anew reads the newest lines of a chat again, and would learn it again. So a deletion leaves its time, and
// nothing else, and the lines that were read until then are not read again.
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import type { Message } from '../../../common/records/message.ts';
import { isNewsFor, unreadTest } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';

const namespace = 'companion_forgot';
const allAgents = 'all';

/** What stood in an agent's own folder, no other companion had for known. */
export function forgetLinesUntilNow(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  { scope, scopeId = allAgents }: Pick<KnowledgeItem, 'scope' | 'scopeId'>,
): void {
  kv.set(namespace, scope === 'agent' ? scopeId : allAgents, clock.now(), clock.now());
}

/** Tells the lines that the agent's companion may read: all since then, and what is still news to the agent. */
export function isStillHeard(services: Services, agentId: string): (line: Message) => boolean {
  const { kv, runs } = services;
  const until = Math.max(...[agentId, allAgents].map((key) => kv.get<number>(namespace, key) ?? 0));
  // A turn that had begun by then may still speak of it, if only to say that it is gone.
  const knownSince = ({ runId = '', createdAt }: Message) => runs.get(runId)?.startedAt ?? createdAt;
  return (line) =>
    Math.min(line.createdAt, knownSince(line)) > until ||
    (isNewsFor(agentId, line) && unreadTest(services, agentId, line.conversationId)(line));
}
