// Whether a person's to-do needs them now, and when that changes: asked by the page's lists and badges, and by the app's icon.
import { humanId } from '../ids.ts';
import type { Timing } from '../methods/task-fields.ts';
import type { Task } from '../records/task.ts';
import { hourMs } from '../time/durations.ts';
import { addDays, localDate, localInstant } from '../time/local-time.ts';
import { assigneeOf, isOpenTask } from './task-state.ts';

const timerLeadMs = 12 * hourMs;

/** `now` lies between the two other stages: it is theirs, and may wait. */
type Attention = 'needs' | 'now' | 'later';

export interface Moment {
  now: number;
  /** The person's next midnight. */
  endOfDay: number;
}

export function momentAt(now: number, zone: string | undefined): Moment {
  return { now, endOfDay: localInstant(addDays(localDate(now, zone), 1), 0, zone) };
}

export function isHumanTodo(task: Task): boolean {
  return isTodoOf(task, humanId);
}

/** Nothing for what is no open to-do of theirs. */
export function attentionOf(task: Task, moment: Moment, person = humanId): Attention | undefined {
  if (!isTodoOf(task, person)) return undefined;
  return stagesOf(task, moment, person).findLast(({ from }) => from <= moment.now)?.attention;
}

/** When one of these to-dos may need the person more than now. */
export function nextAttentionAt(todos: readonly Task[], moment: Moment, person = humanId): number | undefined {
  const changes = todos
    .filter((todo) => isTodoOf(todo, person))
    .flatMap((todo) => stagesOf(todo, moment, person).map(({ from }) => from))
    .filter((from) => from > moment.now);
  return changes.length > 0 ? Math.min(...changes) : undefined;
}

/** In their order. Before the first one, a to-do does not count at all yet. */
function stagesOf(task: Task, { endOfDay }: Moment, person: string): Stage[] {
  const { widget, createdBy } = task;
  // Of its times, how long it takes changes nothing.
  const { at }: Timing = { at: task.at, minutes: task.minutes };
  const isTimer = widget?.type === 'timer' && at !== undefined;
  const attention = isTimer || createdBy === person ? 'now' : 'needs';
  if (at === undefined) return [{ from: 0, attention }];
  // What comes on a later day is looked at again at midnight.
  const shownFrom = isTimer ? at - timerLeadMs : at < endOfDay ? 0 : endOfDay;
  return [
    { from: 0, attention: 'later' },
    { from: shownFrom, attention },
    { from: at, attention: 'needs' },
  ];
}

interface Stage {
  from: number;
  attention: Attention;
}

function isTodoOf(task: Task, person: string): boolean {
  return task.kind !== 'quest' && task.assigneeKind === 'human' && assigneeOf(task) === person && isOpenTask(task);
}
