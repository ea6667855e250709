import { uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { blockIdSlug } from '../../../common/blocks/values/loose-values.ts';
import type { Message } from '../../../common/records/message.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import { openMailboxChat } from '../../org/chats/open-mailbox-chat.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';

/** Shows the ask of a to-do that was made without a line: as the agent's line in the task's room, or the mailbox's chat. */
export function postAskLine(
  services: Services,
  taskId: string,
  agentId: string,
  runId?: string,
  { quiet = false } = {},
): Message | undefined {
  const post = () => {
    const task = services.tasks.require(taskId);
    const { widget, messageId, notes } = task;
    if (task.assigneeKind !== 'human' || !widget || messageId) return undefined;
    // As the block reads back out of the line, where ids become slugs.
    const id = blockIdSlug(typeof widget.id === 'string' && widget.id ? widget.id : taskId);
    const fence = `\`\`\`ui\n${JSON.stringify({ ...widget, id }, null, 2)}\n\`\`\``;
    // Notes that leave a fence open would swallow the ask.
    const body = [`${notes.trim()}\n\n${fence}`.trimStart(), fence].find((text) =>
      uiBlocksOf(text).some(({ block }) => block.id === id),
    );
    if (!body) return undefined;

    const view = colleagueView(services, runId);
    const conversationId = view?.isMail
      ? openMailboxChat(services, view)
      : ensureTaskRoom(services, taskId, agentId).id;
    const line = services.chats.send({
      conversationId,
      authorId: agentId,
      body,
      taskId,
      priority: 'normal',
      silent: quiet,
      runId,
      meta: { asks: assigneeOf(task) },
    });
    const anchored = services.tasks.mutate(taskId, (task) => {
      task.widget = { ...task.widget, id };
      task.messageId = line.id;
    });
    services.tasks.emit(anchored);
    return line;
  };
  return guarded(services.log, "the ask's line was not posted", () => services.db.tx(post), { taskId });
}
