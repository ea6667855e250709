import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, rootTaskId } from '../../../../common/tasks/task-state.ts';
import { unreadTest } from '../../../org/agent-texts/unread.ts';
import { addressedSeqs, markAddressed } from '../../../org/delivery/addressed-marks.ts';
import type { Services } from '../../../services.ts';

/**
 * The task is no longer this agent's to work on. What was written in its room and not read yet goes to the agent that has the
 * task now, as a new line would; without one it stays. Lines of other chats may ask for anything, so they stay, too.
 */
export function leaveWork(services: Services, formerId: string, task: Task): void {
  const { db, wakes } = services;
  const owner = agentOwnerOf(task);
  const roomId = rootTaskId(task);
  db.tx(() => {
    for (const wake of wakes.waiting([formerId]).filter(({ taskId }) => taskId === task.id)) {
      const { id, reason, conversationId, coalesceKey, note, wokenBy } = wake;
      const line = { reason, conversationId, coalesceKey, note, wokenBy };
      if (reason !== 'message') wakes.cancel(formerId, { taskId: task.id, reason });
      else if (conversationId !== roomId) {
        wakes.done([id]);
        wakes.wake({ ...line, agentId: formerId });
      } else if (owner && owner !== formerId) {
        wakes.done([id]);
        wakes.wake({ ...line, agentId: owner, taskId: task.id });
        passAddressed(services, roomId, formerId, owner);
      }
    }
  });
}

function passAddressed(services: Services, roomId: string, formerId: string, owner: string): void {
  const addressed = addressedSeqs(services, formerId, roomId);
  const isUnread = unreadTest(services, formerId, roomId);
  for (const line of services.chats.messages(roomId))
    if (addressed.has(line.seq) && isUnread(line)) markAddressed(services, line, [owner]);
}
