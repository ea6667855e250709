import { asksForTodo } from '../../../common/blocks/ask-rules.ts';
import { uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Task } from '../../../common/records/task.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { askTitle } from '../../../common/tasks/asks/ask-title.ts';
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

/**
 * The to-do made from a block of a line. One that a later block with the same id took over is found by that id, and one
 * that another PC has made, whose client id stays there, by what it asks.
 */
export function blockTodo(
  services: Pick<Services, 'db' | 'chats'>,
  messageId: string,
  index: number,
): Task | undefined {
  const repo = new TasksRepo(services.db);
  const own = repo.byClientId(blockClientId(messageId, index));
  if (own) return own;
  const todos = repo.personTodosOfLine(messageId);
  const blocks = uiBlocksOf(services.chats.message(messageId)?.body ?? '');
  const block = blocks.find((each) => each.index === index)?.block;
  if (!block) return todos.find(({ widget }) => appAnchor(widget)?.index === index);
  if (block.id) return todos.find(({ widget }) => widget?.id === block.id);
  // Asks that read alike became to-dos in their order.
  const isAlike = (ask: JsonObject = {}) => !ask.id && ask.type === block.type && askTitle(ask) === askTitle(block);
  const place = blocks
    .filter((each) => asksForTodo(each.block) && isAlike(each.block))
    .findIndex((each) => each.index === index);
  return todos.filter(({ widget }) => isAlike(widget)).sort((a, b) => counterOf(a) - counterOf(b))[place];
}

function counterOf({ id }: Task): number {
  return parseStamp(id)?.counter ?? 0;
}
