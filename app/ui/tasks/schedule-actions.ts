import type { Sent } from '../../../common/methods/methods.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import { runsLeft } from '../../../common/schedules/schedule-spec.ts';
import { confirmDialog } from '../controls/layers/ask.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { sectionOf } from '../controls/menus/menu-sections.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { pastTime } from '../controls/time-texts.ts';
import { scheduleList } from '../data/lists.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

export async function setScheduleActive(schedule: Schedule, active: boolean): Promise<void> {
  await runOrNotify(
    async () => {
      const change = active ? await resumed(schedule) : { active };
      if (change) scheduleList.put(await rpc.call('schedules.update', { id: schedule.id, ...change }));
    },
    active ? 'Could not resume' : 'Could not pause',
  );
}

/** One whose only time has passed acts at once if the person says so, and one without a further time would end. */
async function resumed({ kind, title, spec, runs }: Schedule): Promise<Partial<Sent<'schedules.update'>> | undefined> {
  const { firstFire } = await import('../../../common/schedules/next-fire.ts');
  const now = Date.now();
  const next = runsLeft(spec, runs) > 0 ? firstFire(spec, now) : undefined;
  if (next === undefined) throw new Error('It has no time left. Edit it to choose a new one.');
  if (next > now) return { active: true };
  const words = `${kind === 'message' ? 'Send' : 'Remind'} ${runs > 0 ? 'again' : 'now'}`;
  const agreed = await confirmDialog({
    title: `${words}?`,
    body: `“${title}” was planned for ${pastTime(next)}. Edit it to choose a new time.`,
    confirmLabel: words,
  });
  // Nothing is sent twice for the same planned time, and some things not at all once it is long past.
  return agreed ? { active: true, spec: { at: Date.now(), tz: spec.tz }, runs } : undefined;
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
