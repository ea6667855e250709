import type { Schedule } from '../../../common/records/schedule.ts';
import { confirmDialog } from '../controls/layers/ask.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { sectionOf } from '../controls/menus/menu-sections.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { scheduleList } from '../data/lists.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

export async function setScheduleActive({ id }: Schedule, active: boolean): Promise<void> {
  const update = async () => scheduleList.put(await rpc.call('schedules.update', { id, active }));
  await runOrNotify(update, active ? 'Could not resume' : 'Could not pause');
}

async function cancelSchedule({ id, title }: Schedule): Promise<void> {
  const question = { title: 'Cancel this schedule?', body: title, confirmLabel: 'Cancel schedule', danger: true };
  if (!(await confirmDialog(question))) return;
  await runOrNotify(async () => {
    await rpc.call('schedules.delete', { id });
    scheduleList.drop(id);
  }, 'Could not cancel the schedule');
}

/** The same in the words for the person's own schedules. */
export async function deleteSchedule({ id, title }: Schedule, body = title): Promise<void> {
  if (await confirmDialog({ title: 'Delete schedule?', body, confirmLabel: 'Delete', danger: true }))
    await runOrNotify(() => rpc.call('schedules.delete', { id }), 'Could not delete');
}

export function scheduleMenu(schedule: Schedule, onEdit?: () => void): MenuSection[] {
  const { active } = schedule;
  const mayUpdate = canCall('schedules.update');
  return [
    sectionOf([
      mayUpdate && { label: active ? 'Pause' : 'Resume', onSelect: () => setScheduleActive(schedule, !active) },
      mayUpdate && onEdit && { label: 'Edit', onSelect: onEdit },
      canCall('schedules.delete') && { label: 'Cancel', danger: true, onSelect: () => cancelSchedule(schedule) },
    ]),
  ];
}
