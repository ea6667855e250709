// What an agent reads when it works on, or tries to finish, a task that is no longer its own.
import { attempt } from '../../../../common/attempt.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { quotedTitle } from '../texts.ts';
import { bareSummary, howTaskLeft, lastFinish, type TaskLeft } from './task-left.ts';

export function noLongerMineNote(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  task: Task,
  { by, how, why, to }: TaskLeft,
): string {
  const given = `given to ${to ? memberDisplayName(services, to) : 'the person'}`;
  const what = { given, done: 'finished', dropped: 'dropped', removed: 'removed' }[how];
  return (
    `${task.id} ${quotedTitle(task, 80)} was ${what} by ${memberDisplayName(services, by)}${because(why)}. ` +
    'It is no longer mine to work on: make no further outside step for it (browser, computer, phone, account, secret, ' +
    'shell, message, spend); close only what I opened, tell whoever needs to know what I already did, and end this turn.'
  );
}

export function alreadyFinishedNote(services: Services, task: Task, agentId: string): string | undefined {
  const finish = lastFinish(task);
  if (!isClosedStatus(task.status) || finish?.by === agentId) return undefined;
  const byWhom = finish ? ` by ${memberDisplayName(services, finish.by)}` : '';
  return (
    `${task.id} ${quotedTitle(task, 80)} is already ${task.status}${byWhom}${because(bareSummary(task))}. ` +
    'There is nothing to finish: I make no further outside step for it and tell whoever needs to know what I already did.'
  );
}

/** For an agent whose live turn works on a task that has been taken from it. */
export function takenTaskNoteFor(
  services: Pick<Services, 'settings' | 'agents' | 'tasks' | 'turns' | 'people'>,
  agentId: string,
): string | undefined {
  for (const { agentId: worker, taskId } of attempt(() => services.turns.activity()) ?? []) {
    const task = worker === agentId && taskId ? attempt(() => services.tasks.repo.get(taskId)) : undefined;
    const left = task && howTaskLeft(task, agentId);
    if (left) return noLongerMineNote(services, task, left);
  }
  return undefined;
}

function because(why: string | undefined): string {
  return why ? `: ${brief(why, 200).replace(/\.$/, '')}` : '';
}
