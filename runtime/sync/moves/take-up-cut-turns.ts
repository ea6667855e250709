import type { Device } from '../../../common/records/device.ts';
import { colleaguesOfThread } from '../../../common/threads.ts';
import { timeOrDayTime } from '../../../common/time/format-time.ts';
import { removeUnfinished } from '../../org/chats/lines/remove-line.ts';
import { deliverHandedOver } from '../../org/delivery/handed-over.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { linesAfterEnd } from '../../turns/end/settle-lines.ts';
import { hasUnread } from '../../turns/input/chat-delta.ts';
import { wordsOfChat } from '../../turns/input/words-of.ts';
import { wayBackKey } from '../../turns/ways-back.ts';
import { wordsFor } from '../../visibility/whose-words.ts';
import { travels } from '../ledger/mark-record-changes.ts';

interface LastRow {
  thread: string;
  runId: string;
}

const cutSql = `SELECT conversation_id AS thread, run_id AS runId FROM context_items c
  WHERE agent_id = :agentId AND pc = :pc AND ${travels} AND kind <> 'assistant'
    AND "order" = (SELECT max("order") FROM context_items
      WHERE agent_id = c.agent_id AND conversation_id = c.conversation_id AND pc = c.pc)
    AND NOT EXISTS (SELECT 1 FROM runs WHERE id = c.run_id AND status IN ('done', 'failed', 'interrupted'))
    AND NOT EXISTS (SELECT 1 FROM messages m
      WHERE m.run_id = c.run_id AND m.state <> 'streaming' AND m.created_at >= c.created_at)`;

/** The newest turn of each thread on that PC, unless it had come to its end there. */
export function cutTurns({ db }: Pick<Services, 'db'>, agentId: string, pcId: string): LastRow[] {
  return db.all<LastRow & Record<string, string>>(cutSql, { agentId, pc: pcId });
}

interface Chat extends Record<string, string> {
  id: string;
}

const chatSql = `SELECT m.conversation_id AS id FROM context_items c JOIN messages m ON c.ref = 'msg:' || m.id
  WHERE c.agent_id = :agentId AND c.conversation_id = :thread AND c.run_id = :runId ORDER BY c."order" DESC LIMIT 1`;

/**
 * The PC was removed, and with it went whatever had woken the agent there. Its record tells of a turn that was cut off: the
 * agent goes on with it, for the same people.
 */
export function takeUpCutTurns(
  { db, wakes, pcs }: Pick<Services, 'db' | 'wakes' | 'pcs'>,
  agentId: string,
  pc: Device,
): void {
  for (const { thread, runId } of cutTurns({ db }, agentId, pc.id)) {
    const chat = db.get<Chat>(chatSql, { agentId, thread, runId });
    wakes.wake({
      agentId,
      reason: chat ? 'message' : 'event',
      conversationId: chat?.id,
      coalesceKey: wayBackKey('cut', runId),
      wokenBy: wordsFor(colleaguesOfThread(thread)),
      note: `My last turn on ${pcs.nameOf(pc.id) ?? pc.id} was cut off for good when that PC was removed. What I know of it stands above: I finish what is left, and make sure first that nothing is paid, sent or ordered twice.`,
    });
  }
}

const calledSql = `SELECT 1 FROM context_items
  WHERE agent_id = :agentId AND conversation_id = :thread AND run_id = :runId AND kind = 'tool' LIMIT 1`;

/**
 * The agent goes on here without its PC, which cannot be reached: it may have been closed in the middle of an answer. What
 * had woken the agent there is there still. Whoever waits for that answer gets it from here, unless something may have been
 * done for it already.
 */
export function goOnWithLostTurns(services: Services, agentId: string, pc: Device): void {
  const { db } = services;
  const lost = cutTurns(services, agentId, pc.id);
  if (lost.length > 0) removeUnfinished(services, agentId);
  for (const { thread, runId } of lost) {
    const about = { agentId, thread, runId };
    const chatId = db.get<Chat>(chatSql, about)?.id;
    if (!chatId || !hasUnread(services, agentId, chatId)) continue;
    const end = db.get(calledSql, about) ? 'lostMidway' : 'lostAtOnce';
    if (linesAfterEnd[end] === 'again') takeUpLines(services, agentId, chatId);
    else services.chats.postAgentMessage(chatId, agentId, undefined, { body: waitText(services, pc) });
  }
}

/**
 * Only the newest line of each chat was delivered again. What others have said to the agent there gets a wake of its own, or
 * the turn for that line would take it along, with the rights of somebody else.
 */
export function wakeForOlderLines(services: Services, agentId: string): void {
  const chats = services.wakes
    .waiting([agentId])
    .flatMap(({ reason, conversationId }) => (reason === 'message' && conversationId ? conversationId : []));
  for (const chatId of new Set(chats)) takeUpLines(services, agentId, chatId);
}

function takeUpLines(services: Services, agentId: string, chatId: string): void {
  // First, for the words of all whose lines wait for the agent count.
  deliverHandedOver(services, agentId, chatId);
  const wokenBy = wordsOfChat(services, agentId, chatId);
  const about = { agentId, conversationId: chatId, coalesceKey: chatCoalesceKey(chatId), wokenBy };
  services.wakes.wake({ ...about, reason: 'message' });
}

function waitText(services: Services, { id, lastSeenAt }: Device): string {
  const there = services.pcs.nameOf(id) ?? id;
  const since =
    lastSeenAt === undefined ? '' : ` since ${timeOrDayTime(lastSeenAt, personZone(services), services.clock.now())}`;
  return `I was in the middle of this on ${there}, which has not been reachable${since}. So that nothing is done twice, I go on once it is back. If I am not to wait for it, write to me here.`;
}
