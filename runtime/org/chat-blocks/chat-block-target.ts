import { errorText } from '../../../common/errors.ts';
import { rootTaskId } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isOwnersAlone, othersIn, strangersReached } from '../../visibility/whom-it-reaches.ts';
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
  /** The gate has let this line reach whoever reads there. */
  isAllowed?: boolean;
}

/** Where one entry of a block's `to` leads, or why it leads nowhere. */
export function chatBlockTarget(
  services: Services,
  { agentId, runId, isAllowed }: Writer,
  to: string,
  hint = 'chat.list shows mine',
): ChatTarget | { refusal: string } {
  const view = colleagueView(services, runId);
  const closed = { refusal: `${view?.why}. A to-do (tasks.add) reaches everybody else.` };
  const asks = (chatId: string) => !isAllowed && asksFirst(services, { agentId, runId }, chatId);
  const asked = { refusal: 'Others read there than this turn is for: chat.send asks the person first.' };
  if (!isTaskId(services, to)) {
    if (!services.chats.isMember(to, agentId)) return { refusal: `I am no member of a chat ${to} (${hint}).` };
    if (isOwnersAlone(services, runId, to)) return closed;
    if (asks(to)) return asked;
    const isForOwner = view && othersIn(services, to).length === 0;
    return { chatId: isForOwner ? placeForOwner(services, view, to) : to };
  }
  try {
    const task = services.tasks.require(to);
    if (view && !view.sees(task)) return closed;
    if (asks(rootTaskId(task))) return asked;
    return { chatId: ensureTaskRoom(services, to, agentId).id, taskId: to };
  } catch (error) {
    return { refusal: errorText(error) };
  }
}

/** A line outside of a tool call is not asked about: where it would have to be, it does not go. */
function asksFirst(services: Services, writer: Writer, chatId: string): boolean {
  const { runId } = writer;
  if (strangersReached(services, runId, { chats: [chatId] }).length === 0) return false;
  return (
    colleagueView(services, runId) !== undefined ||
    services.security.check({ ...writer, capability: 'message' }) !== 'open'
  );
}
