import type { WindowTarget } from '../../../common/desktop/desktop-api.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { callRequest } from '../calls/state/call-store.ts';
import { showMessage } from '../conversation/show-message.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { taskRecords } from '../data/tasks/task-store.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { parseRoute } from '../foundation/routes/route.ts';
import { goTo, navigate } from '../foundation/routes/router.ts';

/** Shows what a notice or the bubble was pressed for. */
export async function openTarget({ conversationId, taskId, route, call, ...others }: WindowTarget): Promise<void> {
  others satisfies NothingElse;
  if (!conversationId) {
    if (taskId) navigate({ view: 'tasks', task: taskId });
    else if (route) navigate(parseRoute(route));
    return;
  }
  goTo.chat(conversationId);
  // The chat's header takes it, and brings this window into the call.
  if (call) callRequest.value = conversationId;
  if (!taskId) return;
  const task = taskRecords.peek(taskId) ?? (await rpc.call('tasks.get', { id: taskId }).catch(() => undefined));
  const isThere = task?.conversationId === conversationId && currentChatId.peek() === conversationId;
  if (isThere && task.messageId) showMessage(conversationId, task.messageId);
}
