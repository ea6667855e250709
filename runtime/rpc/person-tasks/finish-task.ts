import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { finishAsPerson, forbidOn, personTask } from '../../visibility/person-tasks.ts';
import { readEnding } from '../tasks/finish-task.ts';
import { forColleague } from './person-tasks.ts';

const finishKeys = ['id', 'status', 'answer', 'note', 'clientId', 'doneCount'] as const;

export const finishPersonTask = forColleague<'tasks.finish'>(finishKeys, (params, person, services) =>
  finishAsPerson(services, person, params.id, readEnding(params)),
);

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
