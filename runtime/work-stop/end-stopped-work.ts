import { systemId } from '../../common/ids.ts';
import type { Run } from '../../common/records/run.ts';
import { unreadLines } from '../org/agent-texts/unread-lines.ts';
import { endOrders } from '../org/delivery/call-orders.ts';
import { chatCoalesceKey } from '../org/delivery/wake-keys.ts';
import { chatsOfTask } from '../org/task-rooms/task-room.ts';
import type { Services } from '../services.ts';
import type { Wake } from '../tasks/wakes/wake.ts';
import { isPersonWaiting } from '../turns/answer/answer-rule.ts';
import { postStopped } from '../turns/answer/post-turn-answer.ts';
import { subjectOfWake, wakeIds } from '../turns/dispatch/claim-work.ts';
import type { MarkReadNeeds } from '../turns/end/mark-read.ts';
import { markLinesRead } from '../turns/end/mark-read.ts';
import { noteStopped } from '../turns/end/seen-to.ts';
import { hasUnread } from '../turns/input/chat-delta.ts';
import { runsLookedAt } from '../turns/input/earlier-attempts.ts';
import { isOfTurn } from '../turns/input/speakers.ts';
import { wordsOfChat } from '../turns/input/words-of.ts';
import { stopKinds, whyEnded } from '../turns/journal/why-ended.ts';
import { wasBegun } from '../turns/ways-back.ts';
import { colleaguesBehind, isForSame } from '../visibility/colleague-turn.ts';

export type EndStoppedWorkNeeds = MarkReadNeeds &
  Pick<Services, 'security' | 'agents' | 'ownership' | 'turns' | 'scheduler'>;

/**
 * The app may end between a stop and the end of the turns that it had told of it. These end at the next start as they would
 * have then, or their work would go on. The parts of a split are left to their split.
 */
export function endStoppedRuns(services: EndStoppedWorkNeeds, stoppedRunIds: readonly string[]): void {
  const { runs, wakes, db } = services;
  const stopped = stoppedRunIds.flatMap((id) => runs.get(id) ?? []).filter(({ splitId }) => !splitId);
  db.tx(() => {
    for (const run of stopped) {
      // All work is stopped, and this one had not heard of it.
      if (whyEnded(run) === 'shutdown') runs.update(run.id, { error: stopKinds.turn.text });
      const claimed = wakes.list(run.agentId).filter((wake) => wake.claimedAt && isAlike(run, wake));
      end(services, run, claimed);
    }
  });
}

interface Scope {
  agentId?: string;
  chatId?: string;
  /** What this one was about. */
  run?: Run;
  /** Of the last turn that had begun with it here. */
  isMeant?(run: Run): boolean;
  /** Work on tasks goes on. */
  sparesTasks?: boolean;
}

/** Wakes that one turn would take up together. */
interface Piece {
  wakes: Wake[];
  /** The last turn here that was at it, and did not come through. */
  broken?: Run;
  /** That turn still runs: its own end settles its lines. */
  isAtWork: boolean;
}

/**
 * Ends what agents had begun and would take up again by themselves, in any of the `waysBack`. No turn shows of it, and so none
 * would be stopped. Without a scope, all of it. Says whether there was any but beside the turns that run, which are stopped too.
 */
export function endBegunWork(services: EndStoppedWorkNeeds, scope: Scope = {}): boolean {
  const { run, chatId, agentId = run?.agentId, isMeant, sparesTasks } = scope;
  const { db, agents, wakes, turns } = services;
  const isThere = (wake: Wake) =>
    (!run || isAbout(services, run, wake)) &&
    (!chatId || wake.conversationId === chatId || chatsOfTask(services, wake.taskId ?? '').includes(chatId));
  const isAtWork = (wake: Wake) =>
    turns
      .activity()
      .some(
        (turn) => !turn.split && turn.agentId === wake.agentId && isAbout(services, { ...turn, id: turn.runId }, wake),
      );
  // Whoever is archived may come back, and would go on.
  const agentIds = agentId ? [agentId] : agents.list({ includeArchived: true }).map(({ id }) => id);
  const pieces = new Map<string, Piece>();
  for (const wake of wakes.waiting(agentIds)) {
    if (!wasBegun(wake) || !isThere(wake) || (sparesTasks && wake.taskId)) continue;
    const key = `${wake.agentId}\n${subjectOfWake(services, wake)}`;
    const piece = pieces.get(key) ?? { wakes: [], broken: brokenRun(services, wake), isAtWork: isAtWork(wake) };
    if (!piece.broken || !isMeant || isMeant(piece.broken)) pieces.set(key, piece);
    piece.wakes.push(wake);
  }
  db.tx(() => {
    takeBackQuestions(services, agentIds, scope);
    for (const piece of pieces.values()) endPiece(services, piece);
  });
  return [...pieces.values()].some((piece) => !piece.isAtWork);
}

/** A yes would bring the work back. What a turn had left with the person when it came to its end stays there. */
function takeBackQuestions(
  services: Pick<Services, 'security' | 'runs'>,
  agentIds: readonly string[],
  { run, chatId, isMeant, sparesTasks }: Scope,
): void {
  services.security.takeBack(({ agentId, chatId: askedIn, taskId, step }) => {
    if (!agentIds.includes(agentId) || (chatId && askedIn !== chatId) || (sparesTasks && taskId)) return false;
    const { runId = '' } = step ?? {};
    if (services.runs.get(runId)?.status === 'done') return false;
    const people = colleaguesBehind(services, runId);
    const isFor = (one: Run) => isForSame(colleaguesBehind(services, one.id), people);
    const isAsker = (one: Run) => isAlike(one, { conversationId: askedIn, taskId }) && isFor(one);
    if (run && !isAsker(run)) return false;
    const last = services.runs.listTopLevel(agentId, runsLookedAt).find(isAsker);
    return last !== undefined && last.status !== 'done' && (!isMeant || isMeant(last));
  });
}

type Subject = Pick<Run, 'conversationId' | 'taskId'>;

function isAlike(one: Subject, other: Subject): boolean {
  return one.conversationId === other.conversationId && one.taskId === other.taskId;
}

function isAbout(
  services: Pick<Services, 'db' | 'agents' | 'runs' | 'chats' | 'tasks'>,
  run: Subject & Pick<Run, 'id'>,
  wake: Wake,
): boolean {
  return isAlike(run, wake) && isOfTurn(services, run.id, wake);
}

function brokenRun(
  services: Pick<Services, 'db' | 'agents' | 'runs' | 'chats' | 'tasks'>,
  wake: Wake,
): Run | undefined {
  const last = services.runs.listTopLevel(wake.agentId, runsLookedAt).find((run) => isAbout(services, run, wake));
  return last?.deviceId || last?.status === 'done' ? undefined : last;
}

function endPiece(services: EndStoppedWorkNeeds, { wakes: woke, broken, isAtWork }: Piece): void {
  const { wakes } = services;
  const [first] = woke;
  if (!first) return;
  const { agentId, conversationId } = first;
  if (isAtWork) endWakes(services, agentId, woke);
  else endBroken(services, woke, broken ?? { ...first, id: undefined, startedAt: first.createdAt });
  // What was written since gets a turn of its own.
  if (!conversationId || !hasUnread(services, agentId, conversationId)) return;
  const wokenBy = wordsOfChat(services, agentId, conversationId);
  wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey: chatCoalesceKey(conversationId), wokenBy });
}

type Stopped = Subject & Pick<Run, 'agentId' | 'startedAt'> & { id?: string };

function endBroken(services: EndStoppedWorkNeeds, woke: readonly Wake[], broken: Stopped): void {
  const { runs, chats } = services;
  const { id: brokenId, conversationId } = broken;
  // So the agent hears of the stop in its next turn.
  if (brokenId) runs.update(brokenId, { status: 'interrupted', error: stopKinds.turn.text });
  end(services, broken, woke);
  // It said that the work is tried again.
  for (const { id, state, body, runId } of brokenId && conversationId ? chats.messages(conversationId) : [])
    if (state === 'failed' && !body && runId === brokenId) chats.removeMessage(id, systemId);
}

function endWakes(services: Pick<Services, 'clock' | 'kv' | 'wakes'>, agentId: string, woke: readonly Wake[]): void {
  services.wakes.done(wakeIds(woke));
  endOrders(services, agentId, woke);
}

function end(services: EndStoppedWorkNeeds, run: Stopped, woke: readonly Wake[]): void {
  const { chats, ownership } = services;
  const { id: runId, agentId, conversationId, taskId, startedAt = 0 } = run;
  if (conversationId && chats.isMember(conversationId, agentId)) {
    const isAwaited = isPersonWaiting(services, agentId, woke);
    // Those that came since get a turn of their own.
    const read = chats.messages(conversationId).findLast(({ createdAt }) => createdAt <= startedAt);
    const before = unreadLines(services, agentId, conversationId);
    if (read) markLinesRead(services, agentId, conversationId, woke, read);
    const left = new Set(unreadLines(services, agentId, conversationId));
    // A PC where a turn had begun with them would say that they wait.
    noteStopped(
      services,
      agentId,
      before.filter((id) => !left.has(id)),
    );
    if (isAwaited) postStopped(services, { chatId: conversationId, agentId, runId });
  }
  endWakes(services, agentId, woke);
  if (taskId) ownership.afterTurn({ agentId, taskId, runId: runId ?? '', outcome: 'stopped', progressed: false });
}
