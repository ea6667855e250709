import type { Conversation } from '../../../common/records/conversation.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../server/services.ts';

/** The room of a task, made or brought up to date. */
export function ensureTaskRoom(_s: Services, _taskId: string, _actor: string): Conversation {
  return refuseNotBuilt('ensureTaskRoom');
}

/** The ids of the task rooms in which a member has unread lines. */
export function unreadTaskRooms(_s: Services, _memberId: string): string[] {
  return refuseNotBuilt('unreadTaskRooms');
}
