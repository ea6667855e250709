import { readOptionalString, readString } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takes, takesOnly } from '../schema.ts';
import { addCardMethods } from './cards.ts';
import { addTaskChanges } from './change-task.ts';
import { addCreateTask } from './create-task.ts';
import { addFinishTask } from './finish-task.ts';
import { addTaskReads } from './list-tasks.ts';
import { maxTarget, maxTitle, requireTask } from './task-params.ts';
import { addTodoMethods } from './todos.ts';

const handOverParams = takesOnly(
  'Makes a task of a checklist item and gives it to somebody.',
  { id: is.id, itemId: is.text(), to: is.text() },
  ['id', 'itemId', 'to'],
);

const againParams = takesOnly('Makes a new task like a finished one.', { id: is.id, title: nullable(is.text()) }, [
  'id',
]);
const deleteParams = takes('Deletes a task with its to-dos, reminders and room.', { id: is.id }, ['id']);

/** All of them act as the owner; colleagues reach their own variants. */
export function registerTasksRpc(registry: RpcRegistry): void {
  addTaskReads(registry);
  addCreateTask(registry);
  addTaskChanges(registry);
  addFinishTask(registry);
  addCardMethods(registry);

  registry.add('tasks.handOverItem', { agent: 'open', params: handOverParams }, async (params, { services }) => {
    const { id } = requireTask(services, params);
    const itemId = readString(params, 'itemId', { max: 80 });
    await services.tasks.handOverItem(id, itemId, readString(params, 'to', { max: maxTarget }), humanId);
    return services.tasks.requireView(id);
  });

  registry.add('tasks.runAgain', { agent: 'open', params: againParams }, (params, { services }) => {
    const { id } = requireTask(services, params);
    return services.tasks.runAgain(id, humanId, { title: readOptionalString(params, 'title', { max: maxTitle }) });
  });

  registry.add('tasks.delete', { agent: 'open', params: deleteParams }, (params, { services }) => {
    services.tasks.remove(requireTask(services, params).id, humanId);
    return { ok: true };
  });

  addTodoMethods(registry);
}
