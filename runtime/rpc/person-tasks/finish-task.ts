import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { readEnding } from '../tasks/finish-task.ts';
import { forbidOn, forColleague, mayChange, personTask } from './person-tasks.ts';

const finishKeys = ['id', 'status', 'answer', 'note', 'clientId', 'doneCount'] as const;

export const finishPersonTask = forColleague<'tasks.finish'>(finishKeys, (params, person, services) => {
  const { tasks } = services;
  const task = personTask(services, person, params.id);
  const { status = 'done' } = params;
  const mayComplete = task.assigneeKind === 'human' ? task.assigneeId === person.id : person.role === 'ceo';
  const allowed = status === 'done' ? mayComplete : mayChange(task, person);
  if (!allowed) forbidOn(task, 'Only your own to-dos and tasks can be finished here.');

  const { answer, plainDone, summary, sent } = readEnding(params);
  if (!task.widget || status !== 'done') return tasks.finish(task.id, { status, summary }, person.id);
  if (hasSecretField(task.widget)) {
    const text = 'This form asks for a password or key. Only the owner of the organisation enters those.';
    forbidOn(task, text, { reason: 'owner_secret' });
  }
  return tasks.answer({ taskId: task.id, answer: answer ?? plainDone, by: person.id, ...sent }) ?? task;
});

export const declinePersonTodo = forColleague<'todos.decline'>(
  ['id', 'reason', 'clientId'],
  (params, person, services) => {
    const task = personTask(services, person, params.id);
    if (task.assigneeId !== person.id || !task.widget) forbidOn(task, 'Only your own to-dos can be declined.');
    const { reason, clientId } = params;
    const answer = declineFromReason(reason);
    return services.tasks.answer({ taskId: task.id, answer, by: person.id, clientId, decline: true }) ?? task;
  },
);
