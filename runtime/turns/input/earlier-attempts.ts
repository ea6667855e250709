import type { Run } from '../../../common/records/run.ts';
import { clockTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { isRetryNote } from '../retry-note.ts';

const runsLookedAt = 30;

/** The agent's runs in the same chat and task since the last one there that finished, newest first; or the part's. */
export function earlierAttempts(services: Services, { agent, conversationId, taskId, split }: TurnWork): Run[] {
  if (split) return [...services.runs.listBySplit([split.splitId]).values()].flat().reverse();
  const runs = services.runs
    .listTopLevel(agent.id, runsLookedAt)
    .filter((run) => run.conversationId === conversationId && run.taskId === taskId);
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

/** Names the calls of these runs that were cut off, so that none is simply made again. */
export function unknownEffectsText(services: Services, runIds: readonly string[]): string {
  const lines = runIds
    .flatMap((runId) => services.runs.unknownCalls(runId))
    .map(
      ({ name, createdAt }) =>
        `- ${clockTime(createdAt, personZone(services))} ${name}: started, verify before repeating`,
    );
  return lines.length > 0 ? ['Calls of my earlier attempt whose effect is unknown:', ...lines].join('\n') : '';
}
