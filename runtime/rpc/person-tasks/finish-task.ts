import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { readId, readOptionalEnum, readOptionalString } from '../../../common/fields/params.ts';
import { closedStatuses } from '../../../common/tasks/task-state.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { readEnding } from '../tasks/finish-task.ts';
import { taskField } from '../tasks/task-params.ts';
import { forbidOn, forColleague, mayChange, personTask } from './person-tasks.ts';

const finish = forColleague(['id', 'status', 'answer', 'note', 'clientId'], (params, person, services) => {
  const { tasks } = services;
  const task = personTask(services, person, readId(params));
  const status = readOptionalEnum(params, 'status', closedStatuses) ?? 'done';
  const mayComplete = task.assigneeKind === 'human' ? task.assigneeId === person.id : person.role === 'ceo';
  const allowed = status === 'done' ? mayComplete : mayChange(task, person);
  if (!allowed) forbidOn(task, 'Only your own to-dos and tasks can be finished here.');

  const { answer, plainDone, summary, clientId } = readEnding(params, status);
  if (!task.widget || status !== 'done') return tasks.finish(task.id, { status, summary }, person.id);
  if (hasSecretField(task.widget)) {
    const text = 'This form asks for a password or key. Only the owner of the organisation enters those.';
    forbidOn(task, text, { reason: 'owner_secret' });
  }
  return tasks.answer({ taskId: task.id, answer: answer ?? plainDone, by: person.id, clientId }) ?? task;
});

const decline = forColleague(['id', 'reason', 'clientId'], (params, person, services) => {
  const task = personTask(services, person, readId(params));
  if (task.assigneeId !== person.id || !task.widget) forbidOn(task, 'Only your own to-dos can be declined.');
  const answer = declineFromReason(readOptionalString(params, 'reason', { max: 500, allowEmpty: true }));
  const clientId = taskField.clientId(params);
  return services.tasks.answer({ taskId: task.id, answer, by: person.id, clientId, decline: true }) ?? task;
});

export function addPersonTaskEndings(registry: RpcRegistry): void {
  registry.addPerson('tasks.finish', finish);
  registry.addPerson('todos.decline', decline);
}
