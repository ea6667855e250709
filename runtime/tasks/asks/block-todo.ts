import { uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Task } from '../../../common/records/task.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { askTitle } from '../../../common/tasks/asks/ask-title.ts';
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

/** By this an answer names the ask that it is for. */
export function blockKeyOf(widget: JsonObject | undefined, place: string): string {
  return typeof widget?.id === 'string' && widget.id ? widget.id : place;
}

/**
 * The to-do made from a block of a line. One that a later block with the same id took over is found by that id, and one
 * that another PC has made, whose client id stays there, by what it asks.
 */
export function blockTodo(services: Services, messageId: string, index: number): Task | undefined {
  const repo = new TasksRepo(services.db);
  const own = repo.byClientId(blockClientId(messageId, index));
  if (own) return own;
  const block = uiBlockAt(services.chats.message(messageId)?.body ?? '', index);
  return repo.personTodosOfLine(messageId).find(({ widget = {} }) => {
    if (!block) return appAnchor(widget)?.index === index;
    if (block.id || widget.id) return widget.id === block.id;
    return widget.type === block.type && askTitle(widget) === askTitle(block);
  });
}
