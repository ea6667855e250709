import { errorText } from '../../../common/errors.ts';
import { rootTaskId } from '../../../common/tasks/task-state.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { agentsAway } from '../../models/home/agents-away.ts';
import { unaskedIn, unaskedText } from '../../security/gate/unasked-files.ts';
import type { Services } from '../../services.ts';
import { chatToWriteIn } from '../../tools/named-chat.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isOwnersAlone, othersIn, strangersReached } from '../../visibility/whom-it-reaches.ts';
import { refuseWriter } from '../chats/lines/refuse-writer.ts';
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
  /** The line itself, once it is there. */
  text?: string;
  /** The gate has let this line reach whoever reads there. */
  isAllowed?: boolean;
}

/** Where one entry of a block's `to` leads, or why it leads nowhere. */
export function chatBlockTarget(
  services: Services,
  writer: Writer,
  said: string,
  hint?: string,
): ChatTarget | { refusal: string } {
  const to = chatToWriteIn(services, writer, said);
  try {
    const refusal = whyNoTarget(services, writer, to, hint);
    if (refusal) return { refusal };
    const taskId = isTaskId(services, to) ? to : undefined;
    const chatId = taskId ? ensureTaskRoom(services, taskId, writer.agentId).id : to;
    refuseWriter(services, chatId, { authorId: writer.agentId, authorKind: 'agent' });
    if (taskId) return { chatId, taskId };
  } catch (error) {
    return { refusal: errorText(error) };
  }
  const view = colleagueView(services, writer.runId);
  const isForOwner = view && othersIn(services, to).length === 0;
  return { chatId: isForOwner ? placeForOwner(services, view, to) : to };
}

/** What can be known before a room is made for it. */
export function whyNoTarget(
  services: Services,
  { agentId, runId, text = '', isAllowed }: Writer,
  to: string,
  hint = 'chat.list shows mine',
): string | undefined {
  const view = colleagueView(services, runId);
  const task = isTaskId(services, to) ? services.tasks.require(to) : undefined;
  if (!task && !services.chats.isMember(to, agentId)) return `I am no member of a chat ${to} (${hint}).`;
  const isClosed = task ? view && !view.sees(task) : isOwnersAlone(services, runId, to);
  if (isClosed) return `${view?.why}. A to-do (tasks.add) reaches everybody else.`;
  if (isAllowed) return undefined;
  const chatId = task ? rootTaskId(task) : to;
  const away = agentsAway(services, { agentId, runId }, { chats: [chatId] });
  if (away.length > 0)
    return `What is said here stays at home, and ${listText(away.map(({ name }) => name))} may work elsewhere: chat.send asks the person first.`;
  if (asksFirst(services, { agentId, runId }, chatId))
    return 'Others read there than this turn is for: chat.send asks the person first.';
  const unasked = view && othersIn(services, chatId).length > 0 ? unaskedIn(services, runId, text) : [];
  return view && unasked.length > 0
    ? `${unaskedText(view.names, unasked)} I answer what they asked; chat.send asks the person about the rest.`
    : undefined;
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
