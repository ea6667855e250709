import { levelWritten, storedLevel } from '../../../common/chats/line-levels.ts';
import { errorText } from '../../../common/errors.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Attachment, Message } from '../../../common/records/message.ts';
import type { Attached } from '../../media/blocks/agent-attachments.ts';
import { filesOfTurn } from '../../media/blocks/files-of-turn.ts';
import type { Services } from '../../services.ts';
import type { ReadSoFar } from '../delivery/read-through.ts';
import { hasTodoBlocks, sendWithTodos } from './block-todos.ts';
import type { ChatTarget } from './chat-block-target.ts';
import type { ChatBlock } from './parse-chat-blocks.ts';

interface Writer {
  agentId: string;
  runId: string;
  target: ChatTarget;
}

interface BlockPost extends Writer, Omit<ChatBlock, 'to' | 'files' | 'unread'> {
  attachments: Attachment[];
  clientId?: string;
  read?: ReadSoFar;
}

/** Turns a block into a line of one chat. */
export function postChatBlock(services: Services, post: BlockPost): Message {
  const { agentId, runId, target, level, body, attachments, clientId, read, ...rest } = post;
  rest satisfies NothingElse;
  const { priority, silent } = storedLevel(levelWritten(level));
  const line = {
    conversationId: target.chatId,
    taskId: target.taskId,
    authorId: agentId,
    authorKind: 'agent',
    runId,
    clientId,
    body,
    attachments,
    priority,
    // Progress in a task's room disturbs nobody, unless it asks something.
    silent: silent || (level === 'normal' && target.taskId !== undefined && !hasTodoBlocks(body)),
  } as const;
  return sendWithTodos(services, line, read);
}

/** The files of a block. Those that cannot be attached do not hold its text back. `isAllowed`: the gate has let them go there. */
export async function attachToBlock(
  services: Services,
  { agentId, runId, target, isAllowed }: Writer & { isAllowed?: boolean },
  files: string[],
): Promise<Attached> {
  try {
    return await filesOfTurn(services, { agentId, runId, chatId: target.chatId, isAllowed }, files);
  } catch (error) {
    return { attachments: [], errors: [errorText(error)] };
  }
}
