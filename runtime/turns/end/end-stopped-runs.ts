import type { Run } from '../../../common/records/run.ts';
import type { Services } from '../../services.ts';
import { workStopped } from '../../work-stop/work-stop-switch.ts';
import { isPersonWaiting } from '../answer/answer-rule.ts';
import { idsOf } from '../dispatch/claim-work.ts';

/**
 * The app may end between the person's Stop of all work and the end of the turns that it had told of it. These end at the
 * next start as they would have then, or Resume would set them to work again. Gives their runs; the parts of a split are
 * left to their split.
 */
export function endStoppedRuns(services: Services, cutRunIds: readonly string[]): string[] {
  if (!services.workStop.stopped) return [];
  const runs = cutRunIds.flatMap((id) => services.runs.get(id) ?? []).filter(({ splitId }) => !splitId);
  services.db.tx(() => {
    for (const run of runs) endStopped(services, run);
  });
  return runs.map(({ id }) => id);
}

function endStopped(services: Services, { id: runId, agentId, conversationId, taskId, startedAt = 0 }: Run): void {
  const { chats, runs, wakes, ownership } = services;
  runs.update(runId, { error: workStopped });
  const claimed = wakes
    .list(agentId)
    .filter((wake) => wake.claimedAt && wake.conversationId === conversationId && wake.taskId === taskId);
  if (conversationId && chats.isMember(conversationId, agentId)) {
    const isAwaited = isPersonWaiting(services, agentId, claimed);
    // Those that came since get a turn of their own.
    const read = chats.messages(conversationId).findLast(({ createdAt }) => createdAt <= startedAt);
    if (read) chats.markRead(conversationId, agentId, read.seq);
    if (isAwaited) chats.postAgentMessage(conversationId, agentId, runId, { body: '', state: 'stopped' });
  }
  wakes.done(idsOf(claimed));
  if (taskId) ownership.afterTurn({ agentId, taskId, runId, outcome: 'stopped', progressed: false });
}
