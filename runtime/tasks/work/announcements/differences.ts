import type { Changeable, PlainField } from '../../../../common/methods/task-fields.ts';
import type { Task } from '../../../../common/records/task.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { dotted } from '../../../../common/text/wording.ts';
import { isDayOnly } from '../../../../common/time/day-start.ts';
import { dayAndTime, dayLabel } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { questOf } from '../structure/quest-rules.ts';
import { quotedTitle } from '../texts.ts';

type Told = (services: Services, before: Task, after: Task) => string | false;

/** What a task's room hears of a change. Its plain fields change without a word. */
const told: Record<Exclude<Changeable, PlainField> | 'parentId', 'unsaid' | Told> = {
  title: (_, before, after) => after.title !== before.title && `Title: ${quotedTitle(after, 80)}`,
  at: (services, before, after) =>
    (after.at !== before.at || after.minutes !== before.minutes) && timeWords(services, after),
  // It is said with the time.
  minutes: 'unsaid',
  parentId: (services, before, after) => after.parentId !== before.parentId && questWords(services, after),
  doneWhen(_, before, after) {
    const doneWhen = after.doneWhen?.trim() ?? '';
    if (doneWhen === (before.doneWhen?.trim() ?? '')) return false;
    return doneWhen ? `Done when: ${cutText(doneWhen, 80)}` : 'Done-when cleared';
  },
  notes: (_, before, after) => after.notes !== before.notes && 'Notes updated',
};

/** Empty when nothing of it is told. */
export function differences(services: Services, before: Task, after: Task): string {
  return dotted(Object.values(told).map((tell) => tell !== 'unsaid' && tell(services, before, after)));
}

function timeWords(services: Services, task: Task): string {
  const { at, minutes } = task;
  if (at === undefined) return minutes ? `Length: ${minutes} min` : 'Time removed';
  const [zone, now] = [personZone(services), services.clock.now()];
  if (isDayOnly(task, zone)) return `Day: ${dayLabel(at, zone, now)}`;
  return `Time: ${dayAndTime(at, zone, now)}${minutes ? `, ${minutes} min` : ''}`;
}

function questWords(services: Services, task: Task): string {
  if (!task.parentId) return 'Taken out of its quest';
  return `Moved to quest "${cutText(questOf(services, task)?.title ?? task.parentId, 60)}"`;
}
