import { throwNotFound } from '../../../common/errors.ts';
import { readOptionalId } from '../../../common/fields/params.ts';
import { personChatAccess } from '../../sync/visibility/chat-access.ts';
import { readNewTask } from '../tasks/create-task.ts';
import { forColleague, personTarget, personTask } from './person-tasks.ts';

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
];

export const createPersonTask = forColleague(keys, (params, person, services) => {
  const conversationId = readOptionalId(params, 'conversationId');
  if (conversationId && !personChatAccess(services.db, person.id, conversationId))
    throwNotFound('Chat', { conversationId });
  const parentId = readOptionalId(params, 'parentId');
  if (parentId) personTask(services, person, parentId);
  return services.tasks.createTo(readNewTask(params, person.id), personTarget(person, params));
});
