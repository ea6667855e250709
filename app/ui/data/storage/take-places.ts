// What was recorded for a question or a chat waits there as long as a text that was typed into it.
import { asObject } from '../../../../common/json.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { getChat } from '../chats/chat-store.ts';
import { allTasksRead, humanTodos } from '../tasks/task-store.ts';

/** True once nobody can send the recording any more: its question is answered, or its chat is gone. */
export async function hasPlaceEnded(draftKey: string): Promise<boolean> {
  const [, place, id = ''] = /^(task_|compose:)(.+)$/.exec(draftKey) ?? [];
  const [, messageId = '', index] = /\bb_(.+)_(\d+)$/.exec(draftKey) ?? [];
  try {
    if (place === 'task_') return isClosedStatus((await rpc.call('tasks.get', { id })).status);
    if (place === 'compose:') return !(await getChat(id));
    // A mini-app's own state says nothing of its to-do.
    if (draftKey.startsWith('app-record:'))
      return allTasksRead.peek() && !humanTodos.peek().some((todo) => todo.messageId === messageId);
    const { state } = await rpc.call('blocks.state', { messageId, blockIndex: Number(index) });
    return asObject(state).answered === true;
  } catch (error) {
    return failedWith(error, 'not_found');
  }
}
