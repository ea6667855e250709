import type { Task } from '../../../../common/records/task.ts';
import { assigneeOf } from '../../../../common/tasks/task-state.ts';
import { dayAndTime, dayLabel, whenLabel } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../member-names.ts';
import { lookUp } from '../look-up.ts';

/** The agent that reads about tasks, with its words for members and times. */
export interface TaskReader {
  /** Empty when no agent reads. */
  agentId: string;
  zone: string;
  nameOf(memberId: string): string;
  ownerOf(task: Pick<Task, 'assigneeId' | 'assigneeKind'>): string;
  day(at: number): string;
  time(at: number): string;
  /** When a task is planned for; empty without a time. */
  slot(task: Task): string;
}

export function taskReader(services: Services, agentId: string, zone: string): TaskReader {
  const now = services.clock.now();
  const nameOf = (memberId: string) => lookUp(services, () => memberDisplayName(services, memberId)) ?? memberId;
  return {
    agentId,
    zone,
    nameOf,
    ownerOf: (task) => nameOf(assigneeOf(task)),
    day: (at) => dayLabel(at, zone, now),
    time: (at) => dayAndTime(at, zone, now),
    slot: ({ at, minutes }) => (at === undefined ? '' : whenLabel({ at, minutes }, zone, now)),
  };
}
