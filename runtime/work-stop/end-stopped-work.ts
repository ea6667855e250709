import { systemId } from '../../common/ids.ts';
import type { Run } from '../../common/records/run.ts';
import { chatCoalesceKey } from '../org/delivery/wake-keys.ts';
import { chatsOfTask } from '../org/task-rooms/task-room.ts';
import type { Services } from '../services.ts';
import type { Wake } from '../tasks/wakes/wake.ts';
import { isPersonWaiting } from '../turns/answer/answer-rule.ts';
import { idsOf, subjectOf } from '../turns/dispatch/claim-work.ts';
import { markLinesRead } from '../turns/end/mark-read.ts';
import { hasUnread } from '../turns/input/chat-delta.ts';
import { runsLookedAt } from '../turns/input/earlier-attempts.ts';
import { wordsOfChat } from '../turns/input/words-of.ts';
import { appStoppedText } from '../turns/journal/run-service.ts';
import { isRetryNote } from '../turns/retry-note.ts';
import { stoppedText } from '../turns/run/turn.ts';

/**
 * The app may end between a stop and the end of the turns that it had told of it. These end at the next start as they would
 * have then, or their work would go on. The parts of a split are left to their split.
 */
export function endStoppedRuns(services: Services, stoppedRunIds: readonly string[]): void {
  const { runs, wakes, db } = services;
  const stopped = stoppedRunIds.flatMap((id) => runs.get(id) ?? []).filter(({ splitId }) => !splitId);
  db.tx(() => {
    for (const run of stopped) {
      // All work is stopped, and this one had not heard of it.
      if (run.error === appStoppedText) runs.update(run.id, { error: stoppedText });
      const isOwn = (wake: Wake) => wake.conversationId === run.conversationId && wake.taskId === run.taskId;
      end(
        services,
        run,
        wakes.list(run.agentId).filter((wake) => wake.claimedAt && isOwn(wake)),
      );
    }
  });
}

interface Scope {
  agentId?: string;
  chatId?: string;
  /** What this one was about. */
  run?: Run;
}

/**
 * Ends what agents had begun and would take up again by themselves: after a failure, a reminder that went first, a move. No
 * turn shows of it, and so none would be stopped. Without a scope, all of it. Says whether there was any.
 */
export function endBegunWork(services: Services, { run, chatId, agentId = run?.agentId }: Scope = {}): boolean {
  const { db, org, wakes, turns } = services;
  const isMeant = ({ conversationId, taskId }: Wake) =>
    (!run || (conversationId === run.conversationId && taskId === run.taskId)) &&
    (!chatId || conversationId === chatId || (taskId !== undefined && chatsOfTask(services, taskId).includes(chatId)));
  const isAtWork = (wake: Wake) =>
    turns
      .activity()
      .some(
        (turn) =>
          !turn.split &&
          turn.agentId === wake.agentId &&
          turn.conversationId === wake.conversationId &&
          turn.taskId === wake.taskId,
      );
  const agentIds = agentId ? [agentId] : org.list().map(({ id }) => id);
  const begun = wakes.waiting(agentIds).filter((wake) => wasBegun(wake) && isMeant(wake) && !isAtWork(wake));
  const pieces = new Map<string, Wake[]>();
  for (const wake of begun) {
    const key = `${wake.agentId}\n${subjectOf(services, wake)}`;
    pieces.set(key, [...(pieces.get(key) ?? []), wake]);
  }
  db.tx(() => {
    for (const piece of pieces.values()) endPiece(services, piece);
  });
  return pieces.size > 0;
}

function wasBegun({ attempts, note = '', coalesceKey = '' }: Wake): boolean {
  return attempts > 0 || note.split('\n\n').some(isRetryNote) || /^(?:moved|continue|cut):/.test(coalesceKey);
}

function endPiece(services: Services, piece: readonly Wake[]): void {
  const { runs, chats, wakes } = services;
  const [first] = piece;
  if (!first) return;
  const { agentId, conversationId, taskId, createdAt: startedAt } = first;
  const last = runs
    .listTopLevel(agentId, runsLookedAt)
    .find((run) => run.conversationId === conversationId && run.taskId === taskId);
  const broken = last?.status === 'done' ? undefined : last;
  // So the agent hears of the stop in its next turn.
  if (broken) runs.update(broken.id, { status: 'interrupted', error: stoppedText });
  end(services, broken ?? { agentId, conversationId, taskId, startedAt }, piece);
  if (!conversationId) return;
  // It said that the work is tried again.
  for (const { id, state, body, runId } of broken ? chats.messages(conversationId) : [])
    if (state === 'failed' && !body && runId === broken?.id) chats.removeMessage(id, systemId);
  if (!hasUnread(services, agentId, conversationId)) return;
  const wokenBy = wordsOfChat(services, agentId, conversationId);
  wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey: chatCoalesceKey(conversationId), wokenBy });
}

type Stopped = Pick<Run, 'agentId' | 'conversationId' | 'taskId' | 'startedAt'> & { id?: string };

function end(services: Services, run: Stopped, woke: readonly Wake[]): void {
  const { chats, wakes, ownership } = services;
  const { id: runId, agentId, conversationId, taskId, startedAt = 0 } = run;
  if (conversationId && chats.isMember(conversationId, agentId)) {
    const isAwaited = isPersonWaiting(services, agentId, woke);
    // Those that came since get a turn of their own.
    const read = chats.messages(conversationId).findLast(({ createdAt }) => createdAt <= startedAt);
    if (read) markLinesRead(services, agentId, conversationId, woke, read);
    if (isAwaited) chats.postAgentMessage(conversationId, agentId, runId, { body: '', state: 'stopped' });
  }
  wakes.done(idsOf(woke));
  if (taskId) ownership.afterTurn({ agentId, taskId, runId: runId ?? '', outcome: 'stopped', progressed: false });
}
