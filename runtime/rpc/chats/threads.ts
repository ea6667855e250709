import { throwNotFound } from '../../../common/errors.ts';
import { unreadTaskRooms } from '../../org/chats/stores/unread-task-rooms.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { personCanSeeTask } from '../../visibility/readable-tasks.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

export const openThread: Handler<'chats.thread'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { taskId } = params;
  // Asked first, because the room's own answer for a missing task differs from that for a hidden one.
  if (caller.person && !personCanSeeTask(services.db, caller.id, { id: taskId })) throwNotFound('Task', { taskId });
  const room = ensureTaskRoom(services, taskId, caller.id);
  return caller.summary(services.chats.summary(room.id));
};

export const listThreadNews: Handler<'chats.threadNews'> = (_, context) =>
  unreadTaskRooms(context.services.db, chatCallerOf(context).id);
