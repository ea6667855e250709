import { effect, signal } from '@preact/signals';
import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { handBackBrowser } from '../../live/remote/hand-back.ts';
import { pageSeat } from '../../live/remote/page-seat.ts';

/** The browsers that the person took over for a to-do: the agent's id by the task's. */
export const heldBrowsers = signal<ReadonlyMap<string, string>>(new Map());

export async function holdBrowser(task: Task, url: string): Promise<void> {
  const agentId = task.createdBy;
  await rpc.call('browser.takeover', { agentId, on: true, url, seat: pageSeat });
  heldBrowsers.value = new Map([...heldBrowsers.peek(), [task.id, agentId]]);
}

// The answer itself wakes the agent.
effect(() => {
  const held = [...heldBrowsers.value];
  const open = held.filter(([taskId]) => {
    const task = taskRecords.get(taskId);
    return !task || isOpenTask(task);
  });
  if (open.length === held.length) return;
  heldBrowsers.value = new Map(open);
  for (const entry of held) {
    if (!open.includes(entry)) handBackBrowser(entry[1], false).catch(() => {});
  }
});
