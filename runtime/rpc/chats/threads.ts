import { throwNotFound } from '../../../common/errors.ts';
import { readId } from '../../../common/fields/params.ts';
import { unreadTaskRooms } from '../../org/chats/stores/unread-task-rooms.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { personCanSeeTask } from '../../sync/visibility/readable-tasks.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, takes, takesOnly } from '../schema.ts';

const threadParams = takesOnly("Gives a task's room, and makes it when there is none.", { taskId: is.id }, ['taskId']);
const newsParams = takes('Lists the task rooms in which the caller has unread lines.');

export function addThreadMethods(registry: RpcRegistry): void {
  registry.add('chats.thread', { agent: 'open', person: 'member', params: threadParams }, (params, context) => {
    const caller = chatCallerOf(context);
    const taskId = readId(params, 'taskId');
    // Asked first, because the room's own answer for a missing task differs from that for a hidden one.
    if (caller.person && !personCanSeeTask(context.services.db, caller.id, { id: taskId }))
      throwNotFound('Task', { taskId });
    const room = ensureTaskRoom(context.services, taskId, caller.id);
    return caller.summary(context.services.chats.summary(room.id));
  });

  registry.add('chats.threadNews', { agent: 'open', person: 'member', params: newsParams }, (_, context) =>
    unreadTaskRooms(context.services.db, chatCallerOf(context).id),
  );
}
