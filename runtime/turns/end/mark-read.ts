import type { Message } from '../../../common/records/message.ts';
import { markReadBut, readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { linesForOthers } from '../input/whose-lines.ts';
import type { Turn } from '../run/turn.ts';

export type MarkReadNeeds = Pick<
  Services,
  'clock' | 'log' | 'db' | 'kv' | 'pcs' | 'wakes' | 'runs' | 'chats' | 'tasks'
>;

const linesLookedAt = 200;

/**
 * Moves the agent's read marks past what a finished turn has dealt with. Lines of another chat that were steered
 * in count only when it spoke there afterwards: else the wake of that chat brings them again, to be answered in their
 * place. `again`: what it has read and must read once more.
 */
export function markTurnRead(services: Services, turn: Turn, again: readonly Message[] = []): void {
  const { steering, work } = turn;
  const hasAnswered = (chatId: string) =>
    services.chats
      .messages(chatId, { afterSeq: steering.readThrough(chatId) })
      .some(({ runId }) => runId === turn.runId);
  const others = [...(steering.reading?.others.keys() ?? [])].filter(hasAnswered);
  for (const chatId of [work.conversationId ?? [], others].flat())
    markRead(services, turn, chatId, steering.readThrough(chatId), chatId === work.conversationId ? again : []);
}

/** For work that is given up: only the lines it began with. Those that came since get a turn of their own. */
export function markInputRead(services: Services, turn: Turn): void {
  const { work, steering } = turn;
  if (work.conversationId && steering.reading) markRead(services, turn, work.conversationId, steering.reading.lastSeq);
}

/** Of its own chat, up to that line. */
export function markAnswered(services: Services, turn: Turn, seq: number): void {
  if (turn.work.conversationId) markRead(services, turn, turn.work.conversationId, seq);
}

/** An agent need not read its own lines that follow, nor the notices of what became of its steps, which it was told. */
function markRead(
  services: Services,
  { work, steering }: Turn,
  chatId: string,
  seq: number,
  again: readonly Message[] = [],
): void {
  const { chats } = services;
  const { agent, wakes, conversationId } = work;
  if (!chats.isMember(chatId, agent.id)) return;
  const following = chats.messages(chatId, { afterSeq: seq });
  const isNews = (line: Message) => line.authorId !== agent.id && line.meta?.status?.details?.agentId !== agent.id;
  const first = following.findIndex(isNews);
  const own = first < 0 ? following : following.slice(0, first);
  const last = own.at(-1) ?? chats.messages(chatId, { beforeSeq: seq + 1, limit: 1 })[0];
  if (!last) return;
  const unseen = chatId === conversationId ? (steering.reading?.left ?? []) : [];
  markLinesRead(services, agent.id, chatId, wakes, last, [...unseen, ...again]);
}

/** Up to that line, but for what belongs to other turns than that with these wakes. */
export function markLinesRead(
  services: MarkReadNeeds,
  agentId: string,
  chatId: string,
  wakes: readonly Wake[],
  last: Message,
  unseen: readonly Message[] = [],
): void {
  const left = linesForOthers(services, agentId, chatId, wakes, linesUpTo(services, agentId, chatId, last.seq));
  markReadBut(services, agentId, chatId, last, [
    ...new Map([...unseen, ...left].map((line) => [line.id, line])).values(),
  ]);
}

function linesUpTo(services: Pick<Services, 'chats'>, agentId: string, chatId: string, seq: number): Message[] {
  const lines = services.chats.messages(chatId, {
    afterSeq: readSeqOf(services, agentId, chatId),
    limit: linesLookedAt,
  });
  return lines.filter((line) => line.seq <= seq);
}
