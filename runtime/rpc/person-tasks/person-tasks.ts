import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { type Params, readOptionalString, readParams, rejectUnknownParams } from '../../../common/fields/params.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import type { RpcVariant } from '../../server/rpc/rpc-registry.ts';
import type { Services } from '../../services.ts';
import { idFromPerson } from '../../sync/visibility/person-ids.ts';
import { personCanSeeTask } from '../../sync/visibility/readable-tasks.ts';
import { taskForPerson } from '../../sync/visibility/task-for-person.ts';
import { isInvolved } from '../../tasks/work/giving/give-rights.ts';
import { requirePerson } from '../callers/person-caller.ts';
import { maxTarget } from '../tasks/task-params.ts';

type Answer = TaskView | TaskView[];

/**
 * A colleague's variant of a task method: the caller is checked first, then the keys when they are listed, and no
 * task leaves but as that colleague sees it.
 */
export function forColleague(
  keys: readonly string[] | undefined,
  handler: (params: Params, person: Person, services: Services) => Answer | Promise<Answer>,
): RpcVariant {
  return async (sent, context) => {
    const person = requirePerson(context);
    const params = readParams(sent);
    if (keys) rejectUnknownParams(params, keys);
    const answer = await handler(params, person, context.services);
    const shown = (task: TaskView) => taskForPerson(context.services, person.id, task);
    return Array.isArray(answer) ? answer.map(shown) : shown(answer);
  };
}

/** A hidden task is refused exactly like a missing one. */
export function personTask({ db, tasks }: Services, person: Person, taskId: string): TaskView {
  return personCanSeeTask(db, person.id, { id: taskId })
    ? tasks.requireView(taskId)
    : throwNotFound('Task', { taskId });
}

export function requireOwnTask(task: Task, person: Person): void {
  if (!mayChange(task, person)) forbidOn(task, 'Only your own tasks can be changed.');
}

export function mayChange(task: Task, person: Person): boolean {
  return person.role === 'ceo' || isInvolved(person.id, task);
}

export function personTarget(person: Person, params: Params): string {
  const to = readOptionalString(params, 'to', { max: maxTarget }) ?? 'me';
  return to === 'me' ? person.id : idFromPerson(person.id, to);
}

export function forbidOn(task: Task, text: string, details?: { reason: string }): never {
  throw new OstrelError('forbidden', text, { details: { taskId: task.id, ...details } });
}
