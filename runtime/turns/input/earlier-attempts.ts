import type { Run, RunItem } from '../../../common/records/run.ts';
import { dayMonthTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { colleaguesBehind, isForSame, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { isRetryNote } from '../retry-note.ts';
import type { Turn } from '../run/turn.ts';

export const runsLookedAt = 30;

/**
 * The agent's runs in the same chat and task since the last one there that finished, newest first; or the part's. In a chat,
 * each set of people has lines of its own, and so runs of its own.
 */
export function earlierAttempts(services: Services, work: TurnWork, people: readonly string[]): Run[] {
  const { agent, conversationId, taskId, split } = work;
  if (split) return [...services.runs.listBySplit([split.splitId]).values()].flat().reverse();
  const runs = services.runs
    .listTopLevel(agent.id, runsLookedAt)
    .filter((run) => run.conversationId === conversationId && run.taskId === taskId)
    .filter(({ id }) => !conversationId || isForSame(colleaguesBehind(services, id), people));
  const finished = runs.findIndex(({ status }) => status === 'done');
  return finished < 0 ? runs : runs.slice(0, finished);
}

/** The turn takes up work that was cut off or that failed; nobody asked for it anew. */
export function isResumed({ wakes, split }: TurnWork): boolean {
  return (
    split !== undefined || wakes.some(({ attempts, note = '' }) => attempts > 1 || note.split('\n\n').some(isRetryNote))
  );
}

/** The person or a check-in sends the agent back to work that it had given up. */
export function isAskedAgain({ wakes }: TurnWork): boolean {
  return wakes.some((wake) => wake.reason === 'manual' || isCheckIn(wake));
}

/** Names the calls that were cut off before this turn could take the same lines up, so that none is simply made again. */
export function unknownEffectsText(services: Services, turn: Turn): string {
  const runIds = [...turn.unfinishedBefore, ...passingReaders(services, turn)].map(({ id }) => id);
  const calls = [...runIds, turn.runId].flatMap((runId) => services.runs.unknownCalls(runId));
  return callsText(services, 'Calls of my earlier attempt whose effect is unknown:', calls, 'started');
}

/**
 * Names what an earlier attempt did outside while it worked for other people: that stands in another context, and this turn
 * takes the same lines up again.
 */
export function effectsApartText(services: Services, turn: Turn): string {
  const { split } = turn.work;
  const before = [...turn.unfinishedBefore, ...passingReaders(services, turn)];
  const apart = before.filter(({ id: runId }) => threadOfTurn(services, { runId, split }) !== turn.thread);
  const calls = apart.flatMap(({ id }) => services.runs.effectiveCalls(id));
  return callsText(services, 'Calls of my earlier attempt, in another context of mine:', calls, 'done');
}

/** Runs in other chats that were handed lines which this turn has still to answer, and may have done what these ask for. */
function passingReaders(services: Services, { steering, work: { agent, conversationId, split } }: Turn): Run[] {
  if (!conversationId || !steering.reading || split) return [];
  const [unread] = services.chats.messages(conversationId, { afterSeq: steering.reading.fromSeq });
  if (!unread) return [];
  const wasHanded = ({ data, createdAt }: RunItem) =>
    data.steered === true && data.conversationId === conversationId && createdAt >= unread.createdAt;
  return services.runs
    .listTopLevel(agent.id, runsLookedAt)
    .filter((run) => run.conversationId !== conversationId && (run.endedAt ?? 0) >= unread.createdAt)
    .filter(({ id }) => services.runs.items(id, { kinds: ['note'] }).some(wasHanded));
}

function callsText(services: Services, head: string, calls: readonly RunItem[], state: string): string {
  const lines = calls.map(
    ({ name, createdAt }) =>
      `- ${dayMonthTime(createdAt, personZone(services), services.clock.now())} ${name}: ${state}, verify before repeating`,
  );
  return lines.length > 0 ? [head, ...lines].join('\n') : '';
}
