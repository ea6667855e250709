import { uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import type { Task } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { TasksRepo } from '../store/tasks-repo.ts';

/** A block of a line. Ui blocks and mini-apps are counted together, from 0. */
export interface BlockRef {
  messageId: string;
  blockIndex: number;
}

export function blockClientId(messageId: string, index: number): string {
  return `blk:${messageId}:${index}`;
}

/** What an answer names its block by: the id that the asker gave it, else its place. */
export function blockKeyOf(place: string, block: { id?: unknown } | undefined): string {
  return typeof block?.id === 'string' && block.id ? block.id : place;
}

/** The to-do made from a block of a line. One that a later block with the same id took over is found by that id. */
export function blockTodo(services: Services, messageId: string, index: number): Task | undefined {
  const repo = new TasksRepo(services.db);
  const own = repo.byClientId(blockClientId(messageId, index));
  if (own) return own;
  const id = uiBlockAt(services.chats.message(messageId)?.body ?? '', index)?.id;
  return id ? repo.personTodosOfLine(messageId).find(({ widget }) => widget?.id === id) : undefined;
}
