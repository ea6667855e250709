import type { JsonObject } from '../../../common/json.ts';
import type { Task } from '../../../common/records/task.ts';
import { todoAtBlock } from '../../../common/tasks/asks/todo-at-block.ts';
import type { Services } from '../../services.ts';
import { TasksRepo } from '../store/tasks-repo.ts';

/** A block of a line. Ui blocks and mini-apps are counted together, from 0. */
export interface BlockRef {
  messageId: string;
  blockIndex: number;
}

/** A to-do by its id, or by the block that shows it. */
export type TodoRef = string | BlockRef;

export function findTodo(services: Services, ref: TodoRef): Task | undefined {
  return typeof ref === 'string' ? services.tasks.repo.get(ref) : blockTodo(services, ref.messageId, ref.blockIndex);
}

export function blockClientId(messageId: string, index: number): string {
  return `blk:${messageId}:${index}`;
}

/** By this an answer names the ask that it is for. */
export function blockKeyOf(widget: JsonObject | undefined, place: string): string {
  return typeof widget?.id === 'string' && widget.id ? widget.id : place;
}

/** The to-do made from a block of a line. Of one that another PC has made, the client id stays there. */
export function blockTodo(
  services: Pick<Services, 'db' | 'chats'>,
  messageId: string,
  index: number,
): Task | undefined {
  const repo = new TasksRepo(services.db);
  return (
    repo.byClientId(blockClientId(messageId, index)) ??
    todoAtBlock(repo.personTodosOfLine(messageId), services.chats.message(messageId)?.body ?? '', index)
  );
}
