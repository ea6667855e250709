import type { TaskView } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { memberDisplayName } from '../../org/names.ts';
import type { Services } from '../../server/services.ts';
import { guarded } from '../../storage/log/log.ts';
import { isCheckIn } from './check-in-wake.ts';

export type OpenLoop = { kind: 'line'; chatId: string; who: string } | { kind: 'task'; id: string; title: string };

/** The agent's open tasks that have nothing set to bring it back. */
export function openWork(s: Services, agentId: string): TaskView[] {
  const read = () => {
    const now = s.clock.now();
    const due = s.tasks
      .openFor(agentId)
      .filter(
        ({ status, at = now, steps }) =>
          status === 'open' && at <= now && steps.every((step) => isClosedStatus(step.status)),
      );
    if (due.length === 0) return [];
    const wakes = s.wakes.list(agentId).filter((wake) => wake.claimedAt === undefined && !isCheckIn(wake));
    const comesBack = (taskId: string) =>
      wakes.some((wake) => wake.taskId === taskId) ||
      s.scheduler.list({ taskId }).some(({ kind, active }) => kind === 'reminder' && active);
    return due.filter(
      ({ id, steps, parentId }) => ![id, steps.map((step) => step.id), parentId ?? []].flat().some(comesBack),
    );
  };
  return guarded(s.log, 'open work not read', read, { agentId }) ?? [];
}

export function openLoops(s: Services, agentId: string, unansweredChatId?: string): OpenLoop[] {
  const tasks = openWork(s, agentId).map(({ id, title }): OpenLoop => ({ kind: 'task', id, title }));
  if (!unansweredChatId) return tasks;
  const line = s.chats
    .messages(unansweredChatId)
    .findLast(({ authorKind }) => authorKind === 'human' || authorKind === 'external');
  return [
    { kind: 'line', chatId: unansweredChatId, who: line ? memberDisplayName(s, line.authorId) : 'Someone' },
    ...tasks,
  ];
}
