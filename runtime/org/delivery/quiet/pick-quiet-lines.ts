import { origins } from '../../../../common/origin.ts';
import type { Services } from '../../../services.ts';
import { wordsOfLines } from '../../../turns/input/words-of.ts';
import { readSeqOf } from '../../agent-texts/unread.ts';
import { quietKey } from '../wake-keys.ts';
import { isQuietLine, quietSeqsFor } from './quiet-lines.ts';

/** By chat: the highest quiet line already handed to the agent. */
type Marks = Record<string, number>;

const namespace = 'chat.quiet';
const maxChatsPerPass = 3;
/** As many as the agent is shown. */
const maxLines = 200;
const note = 'Quiet lines arrived here while I was busy; quiet means nobody waits on an answer.';

/** Queues an idle agent's look at its quiet lines, each line once, and gives the chats it was woken for. */
export function pickQuietLines(services: Services, agentId: string, delayMs = 0): string[] {
  const now = services.clock.now();
  const before = services.kv.get<Marks>(namespace, agentId) ?? {};
  const marks: Marks = {};
  const woken: string[] = [];

  for (const [chatId, seq] of quietSeqsFor(services, agentId)) {
    const mark = before[chatId] ?? 0;
    const isNew = seq > mark;
    if (!isNew) marks[chatId] = mark;
    if (woken.length >= maxChatsPerPass) continue;
    // An agent that is idle now need not wait out the delay of an earlier pass.
    if (!isNew && (delayMs > 0 || !hasPendingQuietWake(services, agentId, chatId, now))) continue;
    const coalesceKey = quietKey(chatId);
    const readSeq = readSeqOf(services, agentId, chatId);
    const lines = services.chats.messages(chatId, { beforeSeq: seq + 1, limit: maxLines });
    const quiet = lines.filter((line) => line.seq > readSeq && isQuietLine(line));
    const dueAt = now + delayMs;
    services.wakes.wake({
      agentId,
      reason: 'review',
      conversationId: chatId,
      origin: origins.quiet,
      coalesceKey,
      note,
      dueAt,
      wokenBy: wordsOfLines(services, quiet),
    });
    marks[chatId] = Math.max(mark, seq);
    woken.push(chatId);
  }

  for (const chatId of Object.keys(before)) if (!(chatId in marks)) services.wakes.cancelKey(agentId, quietKey(chatId));
  if (Object.keys({ ...before, ...marks }).every((chatId) => before[chatId] === marks[chatId])) return woken;
  if (Object.keys(marks).length > 0) services.kv.set(namespace, agentId, marks, now);
  else services.kv.delete(namespace, agentId);
  return woken;
}

function hasPendingQuietWake(services: Services, agentId: string, chatId: string, now: number): boolean {
  return services.wakes
    .list(agentId)
    .filter((wake) => wake.conversationId === chatId && wake.claimedAt === undefined && wake.dueAt > now)
    .some(({ reason, origin }) => reason === 'review' && origin?.source === origins.quiet.source);
}
