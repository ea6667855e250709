import { originScheduleId } from '../../../common/origin.ts';
import { isLate } from '../../../common/schedules/late.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import { orderOverText } from '../../org/delivery/call-orders.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { noteOfNow } from '../check-ins/check-in-note.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { openLoops } from '../check-ins/open-loops.ts';
import { dueReminders, isReminder } from '../dispatch/reminders-first.ts';

const comesFirst = 'This comes first: I see to it, and say what there is to say, before I go on with anything else.';

/** What woke the agent, each note once. A reminder for the chat in which the agent works does not wait for that work. */
export function wakeNotes(services: Services, wakes: readonly Wake[]): string[] {
  const reminders = dueReminders(wakes).map((wake) => [wake.note, lateText(services, wake)].filter(Boolean).join('\n'));
  const others = wakes.flatMap((wake) => {
    const text = isReminder(wake)
      ? ''
      : [noteOf(services, wake), orderOverText(services, wake)].filter(Boolean).join('\n');
    return text || [];
  });
  const first = reminders.length > 0 && reminders.length < wakes.length ? [comesFirst] : [];
  return [...new Set([...reminders, ...first, ...others])];
}

function noteOf(services: Services, wake: Wake): string | undefined {
  const { agentId, note } = wake;
  return note && isCheckIn(wake) ? noteOfNow(note, openLoops(services, agentId)) : note;
}

/** The PC may have been off at its time, or no model to be had. */
function lateText(services: Services, { origin }: Wake): string {
  const { recentRuns = [] } = services.scheduler.get(originScheduleId(origin) ?? '') ?? {};
  const plannedAt = recentRuns.find(({ status }) => status === 'wake-queued')?.plannedAt;
  const now = services.clock.now();
  if (plannedAt === undefined || !isLate(plannedAt, now)) return '';
  const time = dayAndTime(plannedAt, personZone(services), now);
  return `This comes late: it was meant for ${time}. Whoever I tell of it hears that too.`;
}
