import { errorText } from '../../../common/errors.ts';
import type { Attachment, Message } from '../../../common/records/message.ts';
import { filesOfTurn } from '../../media/blocks/files-of-turn.ts';
import type { Services } from '../../services.ts';
import type { ReadSoFar } from '../delivery/read-through.ts';
import { hasTodoBlocks, sendWithTodos } from './block-todos.ts';
import type { ChatTarget } from './chat-block-target.ts';
import type { ChatBlock } from './parse-chat-blocks.ts';

interface BlockPost extends Omit<ChatBlock, 'to' | 'files'> {
  files: string[];
  agentId: string;
  runId: string;
  target: ChatTarget;
  clientId?: string;
  read?: ReadSoFar;
  /** The gate has let the line go there, with its files. */
  isAllowed?: boolean;
}

/** Turns a block into a line of one chat. Files that cannot be attached do not hold the text back. */
export async function postChatBlock(
  services: Services,
  post: BlockPost,
): Promise<{ message: Message; fileErrors: string[] }> {
  const { agentId, runId, target, level, body, clientId, read } = post;
  const { attachments, errors } = await attach(services, post);
  const line = {
    conversationId: target.chatId,
    taskId: target.taskId,
    authorId: agentId,
    authorKind: 'agent',
    runId,
    clientId,
    body,
    attachments,
    priority: level === 'push' ? 'important' : 'normal',
    // Progress in a task's room disturbs nobody, unless it asks something.
    silent: level === 'quiet' || (level === 'normal' && target.taskId !== undefined && !hasTodoBlocks(body)),
  } as const;
  const message = sendWithTodos(services, line, read);
  return { message, fileErrors: errors };
}

async function attach(
  services: Services,
  { agentId, runId, target, files, isAllowed }: BlockPost,
): Promise<{ attachments: Attachment[]; errors: string[] }> {
  try {
    return await filesOfTurn(services, { agentId, runId, chatId: target.chatId, isAllowed }, files);
  } catch (error) {
    return { attachments: [], errors: [errorText(error)] };
  }
}
