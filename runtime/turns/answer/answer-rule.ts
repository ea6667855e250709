// Whether a person waits for a turn's answer, and whether they got one.

import { changedLineOf } from '../../../common/chats/line-rules.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { isOnlyThanks } from '../../../common/text/thanks.ts';
import { mainThread } from '../../../common/threads.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import { agentMayWrite } from '../../org/chats/lines/refuse-writer.ts';
import { addressedSeqs, markReplied, repliedSeqs } from '../../org/delivery/addressed-marks.ts';
import type { ReadSoFar } from '../../org/delivery/read-through.ts';
import { unansweredKey } from '../../org/delivery/wake-keys.ts';
import { quotedAskerOf } from '../../org/task-rooms/quotes.ts';
import type { Services } from '../../services.ts';
import { rulesOfReason, type Wake } from '../../tasks/wakes/wake.ts';
import { belongToTurn, speakersOf } from '../input/speakers.ts';
import type { Turn } from '../run/turn.ts';

const linesLookedAt = 200;

/** The turn's chat, when a person waits there to hear from it. */
export function awaitingChat(services: Services, turn: Turn): string | undefined {
  const { agent, conversationId, wakes, split } = turn.work;
  if (!conversationId || split || !agentMayWrite(services, conversationId, agent.id)) return undefined;
  const asked =
    turn.splitResults?.isAnswer ||
    services.splits.hasReadAnswer(turn.runId, conversationId) ||
    wakes.some(({ reason }) => rulesOfReason(reason).person === 'waits');
  return asked || lastAddressedSeq(services, turn) > 0 || readQuotedRequest(services, turn)
    ? conversationId
    : undefined;
}

/** The turn's chat, when its lead was to see why nobody there had answered a person: after it, nobody looks again. */
export function unansweredChat(services: Services, { work }: Turn): string | undefined {
  const { agent, conversationId, wakes } = work;
  if (!conversationId || !agentMayWrite(services, conversationId, agent.id)) return undefined;
  return wakes.some(({ coalesceKey }) => coalesceKey === unansweredKey(conversationId)) ? conversationId : undefined;
}

/** Whether a person is out for what the agent does about these wakes. */
export function isPersonWaiting(
  services: Pick<Services, 'log' | 'kv' | 'chats'>,
  agentId: string,
  wakes: readonly Wake[],
): boolean {
  const isNew = (chatId: string) => {
    const readSeq = readSeqOf(services, agentId, chatId);
    return [...addressedSeqs(services, agentId, chatId)].some((seq) => seq > readSeq);
  };
  return wakes.some(
    ({ reason, conversationId }) =>
      rulesOfReason(reason).person === 'waits' || (conversationId !== undefined && isNew(conversationId)),
  );
}

/** People besides the owner read the chat, who may not read an agent's thoughts in its run log. */
export function hasColleagues(services: Pick<Services, 'chats'>, chatId: string): boolean {
  return colleaguesOf(services, chatId).length > 0;
}

export function colleaguesOf({ chats }: Pick<Services, 'chats'>, chatId: string): string[] {
  const people = chats.members(chatId).filter(({ kind, memberId }) => kind === 'human' && memberId !== humanId);
  return people.map(({ memberId }) => memberId);
}

/** A line that was meant for the agent has no answer yet that was written after the agent had read it. */
export function leftUnanswered(services: Services, turn: Turn): boolean {
  const chatId = awaitingChat(services, turn);
  const last = lastAddressedSeq(services, turn);
  if (!chatId || last === 0) return false;
  const runIds = [turn.runId, ...turn.unfinishedBefore.map(({ id }) => id)];
  // A task's room shows the result with which the turn finished it.
  const { runId: finishedBy, quiet } = services.tasks.repo.get(chatId)?.result ?? {};
  if (finishedBy && !quiet && runIds.includes(finishedBy)) return false;
  if (repliedSeqs(services, turn.work.agent.id, chatId).has(last)) return false;
  // What an attempt on another PC had read is not known here.
  const elsewhere = turn.unfinishedBefore.filter(({ deviceId }) => deviceId !== undefined).map(({ id }) => id);
  return !services.chats
    .messages(chatId, { afterSeq: last, limit: linesLookedAt })
    .some(({ runId = '', state }) => state === 'final' && elsewhere.includes(runId));
}

/** The places of the lines that have no such answer yet. */
export function unansweredSeqs(services: Services, turn: Turn): number[] {
  if (!leftUnanswered(services, turn)) return [];
  const replied = repliedSeqs(services, turn.work.agent.id, turn.work.conversationId ?? '');
  const open = askedLines(services, turn).filter(({ at }) => !replied.has(at));
  return [...new Set(open.map(({ line }) => line.seq))];
}

/** What the turn was asked in its chat and was corrected since, without the model having read that before it was through. */
export function correctedLines(services: Services, turn: Turn): Message[] {
  const { steering, work } = turn;
  const { conversationId: chatId } = work;
  if (!chatId || !steering.reading) return [];
  const notes = services.chats.messages(chatId, { afterSeq: steering.readThrough(chatId), limit: linesLookedAt });
  const changed = notes.flatMap((note) => changedLineOf(note) ?? []).filter((id) => !steering.changesRead.has(id));
  if (changed.length === 0) return [];
  const asked = askedLines(services, turn).map(({ line }) => line.seq);
  return [...new Set(changed)]
    .flatMap((id) => services.chats.message(id) ?? [])
    .filter(({ kind, seq }) => kind === 'text' && asked.includes(seq));
}

/**
 * A turn about something else has answered what people had said here by this time, before this one takes it up again: by
 * default what the first run that was cut off began with. Their lines may count as read by now.
 */
export function hasAnsweredSince(
  services: Services,
  { work, unfinishedBefore }: Pick<Turn, 'work' | 'unfinishedBefore'>,
  at = unfinishedBefore.at(-1)?.startedAt ?? 0,
): boolean {
  const { agent, conversationId: chatId, wakes } = work;
  if (!chatId || wakes.some(({ reason }) => !['message', 'manual'].includes(reason))) return false;
  const addressed = addressedSeqs(services, agent.id, chatId);
  const lines = services.chats.messages(chatId, { limit: linesLookedAt });
  const asked = lines.findLast(({ seq, createdAt }) => addressed.has(seq) && createdAt <= at);
  if (!asked || !repliedSeqs(services, agent.id, chatId).has(asked.seq)) return false;
  const isEarlier = (runId: string) => unfinishedBefore.some(({ id }) => id === runId);
  return lines.some(
    ({ authorId, runId, state, createdAt }) =>
      authorId === agent.id && state === 'final' && runId && createdAt >= at && !isEarlier(runId),
  );
}

/** A line that the turn has said in this chat answers those that it had read when it wrote it, now or in an earlier turn. */
export function noteReply(services: Services, turn: Turn, chatId: string, read = turn.steering.readSoFar()): void {
  const { runId, steering, work } = turn;
  if (work.split) return;
  const addressed = addressedSeqs(services, work.agent.id, chatId);
  if (addressed.size === 0) return;
  const through = read.get(chatId) ?? 0;
  const { startedAt = 0 } = services.runs.get(runId) ?? {};
  const answered = services.chats
    .messages(chatId, { beforeSeq: Math.max(through, ...addressed) + 1, limit: linesLookedAt })
    .flatMap((line) => askedBy(services, line, addressed))
    .filter(({ at, line, saidAt }) => at <= through || (saidAt <= startedAt && steering.remembered.has(line.id)))
    .filter(({ line }) => belongToTurn(services, runId, speakersOf(services, work.agent.id, [line])));
  markReplied(
    services,
    work.agent.id,
    chatId,
    answered.map(({ at }) => at),
  );
}

/** People told the agent nothing but their thanks, to which it may say nothing. */
export function wasOnlyThanked(services: Services, turn: Turn): boolean {
  const asked = askedLines(services, turn);
  return asked.length > 0 && asked.every(({ line }) => isOnlyThanks(line.body) && !line.attachments?.length);
}

/** A person waits, and the finished turn has left them nothing to read. An agent with nothing to say says `<idle/>`. */
export function isSilent(services: Services, turn: Turn, { text, files }: EngineResult): boolean {
  const isEmpty = !text.trim() && !files?.length && !turn.draft.words('') && !turn.draft.remark;
  const chatId = isEmpty ? awaitingChat(services, turn) : undefined;
  if (!chatId || services.splits.activeOn(turn.work.agent.id, mainThread, 1).length > 0) return false;
  return !hasSpoken(services, turn, chatId);
}

/** Whether a line of the turn stands in the chat, or one with these very words. */
export function hasSpoken({ chats }: Services, { runId }: Turn, chatId: string, words?: string): boolean {
  const lines = chats.messages(chatId, { limit: 50 }).filter((line) => line.runId === runId && line.state === 'final');
  return lines.some(({ body }) => words === undefined || body === words);
}

/** A task's room quotes the words that asked for the task. To the turn that reads them, they are the asker's own. */
function readQuotedRequest(services: Services, { work: { conversationId, taskId }, steering: { reading } }: Turn) {
  if (!conversationId || !reading || reading.lastSeq <= reading.fromSeq) return false;
  const task = services.tasks.repo.get(taskId ?? conversationId);
  const lines = task ? services.chats.messages(conversationId, { afterSeq: reading.fromSeq, limit: 20 }) : [];
  return lines.some((line) => task && line.seq <= reading.lastSeq && quotedAskerOf(task, line));
}

/** Whether what was written after reading so far may answer all that the turn was asked in its chat. */
export function coversAll(services: Services, turn: Turn, read: ReadSoFar): boolean {
  return (read.get(turn.work.conversationId ?? '') ?? 0) >= lastAddressedSeq(services, turn);
}

function lastAddressedSeq(services: Services, turn: Turn): number {
  return Math.max(0, ...askedLines(services, turn).map(({ at }) => at));
}

interface Asked {
  line: Message;
  /** Its place, or that of the note that it was corrected: what was written before is no answer to it any more. */
  at: number;
  saidAt: number;
}

/** Of the lines that the turn read; before it has read any, of those it is going to. Others' get turns of their own. */
function askedLines(services: Services, turn: Turn): Asked[] {
  const { agent, conversationId } = turn.work;
  const { steering, runId } = turn;
  if (!conversationId) return [];
  const addressed = addressedSeqs(services, agent.id, conversationId);
  const from = steering.reading?.fromSeq ?? readSeqOf(services, agent.id, conversationId);
  const through = steering.reading ? steering.readThrough(conversationId) : Infinity;
  const newest = Math.max(0, ...addressed);
  if (newest === 0 || (newest <= from && steering.changesHeard === 0)) return [];
  const last = steering.changesHeard === 0 ? Math.min(newest, through) : through;
  return services.chats
    .messages(conversationId, { ...(last < Infinity && { beforeSeq: last + 1 }), limit: linesLookedAt })
    .filter(({ seq }) => seq > from)
    .flatMap((line) => askedBy(services, line, addressed))
    .filter(({ line }) => belongToTurn(services, runId, speakersOf(services, agent.id, [line])));
}

function askedBy({ chats }: Services, line: Message, addressed: ReadonlySet<number>): Asked[] {
  if (addressed.has(line.seq)) return [{ line, at: line.seq, saidAt: line.createdAt }];
  const id = changedLineOf(line);
  const changed = id ? chats.message(id) : undefined;
  return changed?.kind === 'text' && addressed.has(changed.seq)
    ? [{ line: changed, at: line.seq, saidAt: line.createdAt }]
    : [];
}
