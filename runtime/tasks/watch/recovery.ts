// What a start owes the work that the last process left half done.

import type { Run } from '../../../common/records/run.ts';
import { agentOwnerOf, isClosedStatus, isPaused } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { retryNote, runErrorKind } from '../../turns/retry-note.ts';
import { wayBackKey } from '../../turns/ways-back.ts';
import { postAskLine } from '../asks/post-ask-line.ts';
import { asksWithoutLine } from '../store/watched-work.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';
import { retryTask } from './after-turn.ts';
import { watchesHere } from './watches-here.ts';

/** Gives the number of tasks taken up again. The parts of a split are left to their split. */
export function resumeCutWork(services: Services, runIds: readonly string[]): number {
  const runs = runIds.flatMap((id) => services.runs.get(id) ?? []).filter(({ splitId }) => !splitId);
  const continued = new Set<string>();
  for (const run of runs) {
    if (!run.taskId) resumeChat(services, run);
    const task = run.taskId ? services.tasks.repo.get(run.taskId) : undefined;
    if (!task || isClosedStatus(task.status) || isPaused(task) || !agentOwnerOf(task) || !watchesHere(services, task))
      continue;
    retryTask(services, task, 'restart', run);
    continued.add(task.id);
  }
  return continued.size;
}

function resumeChat(services: Services, { id, agentId, conversationId, error }: Run): void {
  if (!conversationId) return;
  const kind = error ? runErrorKind(error) : 'error';
  const wokenBy = wordsOfTurn(services, id);
  const note = retryNote({ cause: kind === 'error' ? 'restart' : kind });
  wakeOrNotify(services, agentId, {
    reason: 'retry',
    conversationId,
    key: wayBackKey('recover', conversationId),
    note,
    wokenBy,
  });
}

export function giveAsksTheirLine(services: Services): void {
  guarded(services.log, 'asks without a line were not given one', () => {
    for (const { id, createdBy } of asksWithoutLine(services.db)) {
      if (!services.pcs.agentElsewhere(createdBy)) postAskLine(services, id, createdBy, undefined, { quiet: true });
    }
  });
}
