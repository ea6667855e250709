import { errorText } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { ensureTaskRoom, isTaskId } from '../task-rooms/task-room.ts';

export interface ChatTarget {
  chatId: string;
  /** The block named this task, and the chat is its room. */
  taskId?: string;
}

/** Where one entry of a block's `to` leads, or why it leads nowhere. */
export function chatBlockTarget(
  services: Services,
  agentId: string,
  to: string,
  hint = 'chat.list shows mine',
): ChatTarget | { refusal: string } {
  if (!isTaskId(services, to)) {
    return services.chats.isMember(to, agentId)
      ? { chatId: to }
      : { refusal: `I am no member of a chat ${to} (${hint}).` };
  }
  try {
    return { chatId: ensureTaskRoom(services, to, agentId).id, taskId: to };
  } catch (error) {
    return { refusal: errorText(error) };
  }
}
