import { asksForTodo } from '../../blocks/ask-rules.ts';
import { uiBlocksOf } from '../../blocks/message/message-blocks.ts';
import type { JsonObject } from '../../json.ts';
import type { Task } from '../../records/task.ts';
import { parseStamp } from '../../stamps.ts';
import { appAnchor } from '../app-anchor.ts';
import { askTitle } from './ask-title.ts';

/**
 * Which of a line's to-dos was made from one of its blocks. One that a later block with the same id took over is found by
 * that id, and any other by what it asks.
 */
export function todoAtBlock(todos: readonly Task[], lineText: string, index: number): Task | undefined {
  const blocks = uiBlocksOf(lineText);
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
