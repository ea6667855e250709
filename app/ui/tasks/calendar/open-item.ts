import { openAppointment } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { openTask } from '../open-task.ts';
import type { DayItem } from './day-items.ts';

/** A scheduled run that is about no task stands on its agent's page, where it can be changed. */
export function openItem({ task, entry, who }: Pick<DayItem, 'task' | 'entry' | 'who'>): void {
  if (task) openTask(task.id);
  else if (entry) openAppointment.value = entry;
  else if (who) goTo.agent(who);
}
