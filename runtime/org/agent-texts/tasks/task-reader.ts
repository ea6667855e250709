import { humanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { assigneeOf } from '../../../../common/tasks/task-state.ts';
import { dayAndTime, dayLabel, whenLabel } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { behindTask } from '../../../visibility/behind-task.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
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
  /** Whose words the task holds, where a turn about the other one has rights that are not theirs; empty for the owner's. */
  whoseWords(task: Task, about?: Task): string;
}

/** The people whose words a task holds, and the other one doesn't. */
export function othersBehind(task: Task, about?: Task): string[] {
  const known = about ? behindTask(about) : [];
  return behindTask(task).filter((id) => !known.includes(id));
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
    whoseWords(task, about) {
      const others = othersBehind(task, about);
      if (others.length === 0) return '';
      const whose = `words of ${namesOfColleagues(services, others)}`;
      const isMine = assigneeOf(task) === agentId;
      return isMine ? `${whose}: it gets a turn of its own, unless a line of ${nameOf(humanId)}'s asks for it` : whose;
    },
    slot: ({ at, minutes }) => (at === undefined ? '' : whenLabel({ at, minutes }, zone, now)),
  };
}
