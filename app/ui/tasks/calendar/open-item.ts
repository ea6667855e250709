import { openAppointment } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { openTask } from '../open-task.ts';
import type { DayItem } from './day-items.ts';

/** A scheduled run that is about no task can be changed where all that is scheduled stands. */
export function openItem({ task, entry }: Pick<DayItem, 'task' | 'entry'>): void {
  if (task) openTask(task.id);
  else if (entry) openAppointment.value = entry;
  else goTo.settings('scheduled');
}
