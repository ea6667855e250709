import type { Schedule } from '../../../common/records/schedule.ts';
import { runsLeft } from '../../../common/schedules/schedule-spec.ts';
import { confirmDialog } from '../controls/layers/ask.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { sectionOf } from '../controls/menus/menu-sections.ts';
import { runOrNotify, toastError } from '../controls/notices/toasts.ts';
import { pastTime } from '../controls/time-texts.ts';
import { scheduleList } from '../data/lists.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

export async function setScheduleActive(schedule: Schedule, active: boolean): Promise<void> {
  if (active && !(await mayResume(schedule))) return;
  const { id } = schedule;
  const update = async () => scheduleList.put(await rpc.call('schedules.update', { id, active }));
  await runOrNotify(update, active ? 'Could not resume' : 'Could not pause');
}

/** One whose only time has passed would act at once, also a second time, and one without a further time would end. */
async function mayResume({ kind, title, spec, runs }: Schedule): Promise<boolean> {
  const { firstFire } = await import('../../../common/schedules/next-fire.ts');
  const now = Date.now();
  const next = runsLeft(spec, runs) > 0 ? firstFire(spec, now) : undefined;
  if (next === undefined) {
    toastError(new Error('It has no time left. Edit it to choose a new one.'), 'Could not resume');
    return false;
  }
  if (next > now) return true;
  const words = `${kind === 'message' ? 'Send' : 'Remind'} ${runs > 0 ? 'again' : 'now'}`;
  return confirmDialog({
    title: `${words}?`,
    body: `“${title}” was planned for ${pastTime(next)}. Edit it to choose a new time.`,
    confirmLabel: words,
  });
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
