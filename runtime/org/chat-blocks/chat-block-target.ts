import { errorText } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { placeForOwner } from '../chats/open-mailbox-chat.ts';
import { ensureTaskRoom, isTaskId } from '../task-rooms/task-room.ts';

export interface ChatTarget {
  chatId: string;
  /** The block named this task, and the chat is its room. */
  taskId?: string;
}

interface Writer {
  agentId: string;
  runId: string;
}

/** Where one entry of a block's `to` leads, or why it leads nowhere. */
export function chatBlockTarget(
  services: Services,
  { agentId, runId }: Writer,
  to: string,
  hint = 'chat.list shows mine',
): ChatTarget | { refusal: string } {
  const view = colleagueView(services, runId);
  const closed = view && { refusal: `${view.why}. A to-do (tasks.add) reaches everybody else.` };
  if (!isTaskId(services, to)) {
    if (!services.chats.isMember(to, agentId)) return { refusal: `I am no member of a chat ${to} (${hint}).` };
    if (closed && !view.mayWriteTo(to)) return closed;
    return { chatId: view ? placeForOwner(services, view, to) : to };
  }
  try {
    if (closed && !view.sees(services.tasks.require(to))) return closed;
    return { chatId: ensureTaskRoom(services, to, agentId).id, taskId: to };
  } catch (error) {
    return { refusal: errorText(error) };
  }
}
