import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { nextFire } from '../../../common/schedules/next-fire.ts';
import { widgetForKind } from '../../../common/tasks/asks/widget-for-kind.ts';
import { recordChange } from '../../../common/tasks/changes.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { type RepeatPreset, repeatPresetSpec } from '../../../common/tasks/todo-repeat.ts';
import { effectiveAt, nextDayStart } from '../../../common/time/day-start.ts';
import { asksForRepeat } from '../../../common/time/phrases/is-repeated.ts';
import { readTimes } from '../../../common/time/phrases/read-times.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import { checkTodoWidget } from '../schedules/timer-todos.ts';

/** Switches a person's to-do to another kind of widget. */
export function changeWidget(
  services: Services,
  taskId: string,
  { type, repeat, by }: { type: string; repeat?: RepeatPreset; by: string },
): TaskView {
  const todo = services.tasks.require(taskId);
  if (todo.assigneeKind !== 'human') throw new OstrelError('bad_request', 'Only human to-dos have a widget.');
  if (todo.widget?.type === 'app') throw new OstrelError('bad_request', 'A mini-app to-do keeps its mini-app.');
  if (repeat && type !== 'timer') throw new OstrelError('bad_request', 'Only a timer repeats.', { details: { type } });

  const [now, zone] = [services.clock.now(), personZone(services)];
  const made = widgetForKind(type, todo.title, todo.widget);
  if (repeat) {
    const dayStart = settingsOf(services, assigneeOf(todo)).day.workStart;
    made.repeat = repeat;
    made.at = new Date(
      effectiveAt(todo, zone, dayStart) ?? firstTime(todo.title, repeat, { now, zone, dayStart }),
    ).toISOString();
  }
  const { widget, at: dueAt } = checkTodoWidget(made, now, humanId, zone);
  const changed = services.tasks.mutate(taskId, (task, at) => {
    task.widget = widget;
    if (dueAt !== undefined) task.at = dueAt;
    recordChange(task, todo, by, 'update', at);
  });
  return services.tasks.emit(changed);
}

/**
 * Of a to-do without a time: the next one that the repeat names, at the hour and on the weekday of which its title speaks
 * ("every Friday at 9"), else at a day start. A later date there is when it has to be done, and not when it begins.
 */
function firstTime(
  title: string,
  repeat: RepeatPreset,
  { now, zone, dayStart }: { now: number; zone: string; dayStart: string },
): number {
  const { sure, offered } = readTimes(title, now, zone, true);
  const said = sure ?? (asksForRepeat(title) && offered.length === 1 ? offered[0] : undefined);
  const start = said ? effectiveAt({ at: said.at }, zone, dayStart) : nextDayStart(now, zone, dayStart);
  return nextFire(repeatPresetSpec(repeat, start, zone), now) ?? start;
}
