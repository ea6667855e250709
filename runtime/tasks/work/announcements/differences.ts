import type { Task } from '../../../../common/records/task.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { isDayOnly } from '../../../../common/time/day-start.ts';
import { dayAndTime, dayLabel } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { questOf } from '../structure/quest-rules.ts';
import { quotedTitle } from '../texts.ts';

/** What a change did to a task's title, time, quest, done condition and notes, in words; empty when nothing. */
export function differences(services: Services, before: Task, after: Task): string {
  const doneWhen = after.doneWhen?.trim() ?? '';
  const parts: string[] = [];
  if (after.title !== before.title) parts.push(`Title: ${quotedTitle(after, 80)}`);
  if (after.at !== before.at || after.minutes !== before.minutes) parts.push(timeWords(services, after));
  if (after.parentId !== before.parentId) parts.push(questWords(services, after));
  if (doneWhen !== (before.doneWhen?.trim() ?? '')) {
    parts.push(doneWhen ? `Done when: ${cutText(doneWhen, 80)}` : 'Done-when cleared');
  }
  if (after.notes !== before.notes) parts.push('Notes updated');
  return parts.join(' · ');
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
