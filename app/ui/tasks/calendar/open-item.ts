import { openAppointment } from '../../foundation/page-signals.ts';
import { openTask } from '../open-task.ts';
import type { DayItem } from './day-items.ts';

/** A scheduled run that is about no task has nothing to show. */
export function canOpen({ task, entry }: Pick<DayItem, 'task' | 'entry'>): boolean {
  return task !== undefined || entry !== undefined;
}

export function openItem({ task, entry }: Pick<DayItem, 'task' | 'entry'>): void {
  if (task) openTask(task.id);
  else if (entry) openAppointment.value = entry;
}
