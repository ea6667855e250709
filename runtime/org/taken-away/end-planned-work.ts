import { humanId } from '../../../common/ids.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import type { Services } from '../../services.ts';
import { hasReaders, isOnlyFor } from './only-theirs.ts';

export function endPlannedLines({ scheduler }: Services, { chatId }: { chatId: string }): void {
  const lines = scheduler.list({ conversationId: chatId }).filter(({ kind }) => kind === 'message');
  for (const { id } of lines) scheduler.remove(id);
}

/** Of a single line, the agent is told at its time that it was not sent. */
export function endRepeatedLines(
  { scheduler }: Services,
  { chatId, agentId }: { chatId: string; agentId: string },
): void {
  const own = scheduler.list({ conversationId: chatId, ownerId: agentId });
  for (const { id, kind, spec } of own) if (kind === 'message' && !isOnceSpec(spec)) scheduler.remove(id);
}

export function endNotesOfTask({ scheduler }: Services, { task }: { task: Task }): void {
  for (const { id } of scheduler.list({ taskId: task.id })) scheduler.remove(id);
}

/** What agents do again and again, or once, for somebody who has left, and that nobody else has ordered or reads. */
export function endUnread(services: Services, { personId, chatId }: { personId: string; chatId?: string }): void {
  const { scheduler, tasks, agents, people, notifications } = services;
  const isUnread = ({ conversationId, taskId }: Schedule) =>
    !(conversationId && hasReaders(services, conversationId)) && !(taskId && tasks.repo.get(taskId));
  const ended = scheduler
    .list({ conversationId: chatId, active: true })
    .filter((schedule) => isOnlyFor(services, personId, schedule.payload.behind) && isUnread(schedule));
  for (const { id, title, ownerId } of ended) {
    scheduler.update(id, { active: false });
    const name = agents.get(ownerId)?.name ?? 'An agent';
    const body = `${name} did this for ${people.nameOf(personId) ?? 'a colleague'} alone, who no longer reads it.`;
    notifications.notify({ person: humanId }, { kind: 'done', title: `Ended: ${title}`, body });
  }
}
