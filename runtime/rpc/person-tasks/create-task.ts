import { throwNotFound } from '../../../common/errors.ts';
import { personChatAccess } from '../../visibility/chat-access.ts';
import { personTask } from '../../visibility/person-tasks.ts';
import { readNewTask } from '../tasks/create-task.ts';
import { forColleague, personTarget } from './person-tasks.ts';

const keys = [
  'conversationId',
  'kind',
  'title',
  'notes',
  'plan',
  'to',
  'at',
  'minutes',
  'priority',
  'doneWhen',
  'parentId',
  'clientId',
] as const;

export const createPersonTask = forColleague<'tasks.create'>(keys, (params, person, services) => {
  const { conversationId } = params;
  if (conversationId && !personChatAccess(services.db, person.id, conversationId))
    throwNotFound('Chat', { conversationId });
  if (params.parentId) personTask(services, person, params.parentId);
  return services.tasks.createTo(readNewTask(params, person.id), personTarget(person, params));
});
