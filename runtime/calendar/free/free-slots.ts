import { dropUndefined } from '../../../common/columns.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import type { Services } from '../../services.ts';
import type { BusyAnswer } from '../who/busy-answer.ts';
import type { CalendarTarget } from '../who/calendar-who.ts';
import { type CalendarQuestion, targetCalendar, whyUnreachable } from '../who/target-calendar.ts';
import { type FreeTimeMember, sharedGaps } from './free-gaps.ts';
import { whenText } from './when-text.ts';
import { workWindow } from './work-window.ts';

interface Unreachable {
  who: string;
  name: string;
  why: string;
}

interface SlotSearch {
  /** A local date of the asker. */
  date: string;
  minutes: number;
  zone: string;
  now: number;
  signal?: AbortSignal;
}

/** The same date elsewhere begins and ends at most this much earlier or later. */
const zoneReachMs = 14 * hourMs;

/** The gaps on one date that all reachable targets share, each within their own working hours. */
export async function freeSlotsOn(
  services: Services,
  targets: readonly CalendarTarget[],
  { date, minutes, zone, now, signal }: SlotSearch,
): Promise<{ free: TimeSpan[]; unreachable: Unreachable[]; unread: string[] }> {
  const day = { from: localInstant(date, 0, zone), to: localInstant(addDays(date, 1), 0, zone) };
  const question = { from: day.from - zoneReachMs, to: day.to + zoneReachMs, signal };
  const answers = await askAll(services, targets, question);

  const members = answers.flatMap(({ answer }): FreeTimeMember[] => {
    if (!answer) return [];
    const { busy, bufferMin, hours, tz } = answer;
    const { from, to } = hours ? workWindow(hours, date, tz) : day;
    return [{ busy, bufferMin, from: Math.max(now, from), to }];
  });
  const unreachable = answers.flatMap(({ target: { who, name }, why }) => (why ? { who, name, why } : []));
  return { free: sharedGaps(members, minutes), unreachable, unread: unreadIn(answers) };
}

/** When each of them is busy, in the asker's words for times. */
export async function busyOfMany(
  services: Services,
  targets: readonly CalendarTarget[],
  { zone, ...question }: CalendarQuestion & { zone: string },
) {
  const answers = await askAll(services, targets, question);
  const members = answers.map(({ target: { who, name }, answer, why }) => {
    if (!answer) return { who, name, unreachable: why };
    const tz = answer.tz === zone ? undefined : answer.tz;
    return dropUndefined({ who, name, tz, busy: answer.busy.map((span) => spanTexts(span, zone)) });
  });
  return { members, unread: unreadIn(answers) };
}

export function spanTexts({ startAt, endAt }: TimeSpan, zone: string): { start: string; end: string; when: string } {
  return {
    start: new Date(startAt).toISOString(),
    end: new Date(endAt).toISOString(),
    when: whenText(startAt, endAt, zone),
  };
}

type Asked = { target: CalendarTarget; answer?: BusyAnswer; why?: string };

function unreadIn(answers: readonly Asked[]): string[] {
  return answers.flatMap(({ answer }) => answer?.unread ?? []);
}

/** One that fails keeps nobody from the others. */
function askAll(services: Services, targets: readonly CalendarTarget[], question: CalendarQuestion): Promise<Asked[]> {
  return Promise.all(
    targets.map((target) =>
      targetCalendar(services, target, question).then(
        (answer): Asked => ({ target, answer }),
        (error: unknown): Asked => ({ target, why: whyUnreachable(error) }),
      ),
    ),
  );
}
