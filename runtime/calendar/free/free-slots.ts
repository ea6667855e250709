import { dropUndefined } from '../../../common/columns.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import type { Services } from '../../services.ts';
import { overlaps } from '../store/busy.ts';
import type { BusyAnswer } from '../who/busy-answer.ts';
import type { CalendarTarget } from '../who/calendar-who.ts';
import { type CalendarQuestion, targetCalendar, whyUnreachable } from '../who/target-calendar.ts';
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
  /** Hours of that date beyond them are not meant. */
  after?: number;
  before?: number;
  signal?: AbortSignal;
}

/** The same date elsewhere begins and ends at most this much earlier or later. */
const zoneReachMs = 14 * hourMs;

/** The gaps on one date that all reachable targets share, each within their own working hours. */
export async function freeSlotsOn(
  services: Services,
  targets: readonly CalendarTarget[],
  { date, minutes, zone, now, after = now, before = Infinity, signal }: SlotSearch,
): Promise<{ free: TimeSpan[]; unreachable: Unreachable[]; unread: string[] }> {
  const day = { from: localInstant(date, 0, zone), to: localInstant(addDays(date, 1), 0, zone) };
  const question = { from: day.from - zoneReachMs, to: day.to + zoneReachMs, signal };
  const answers = await askAll(services, targets, question);

  const members = answers.flatMap(({ answer }): FreeTimeMember[] => {
    if (!answer) return [];
    const { busy, bufferMin, hours, tz } = answer;
    const { from, to } = hours ? workWindow(hours, date, tz) : day;
    return [{ busy, bufferMin, from: Math.max(now, after, from), to: Math.min(before, to) }];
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

/** One calendar in a search for free time. */
interface FreeTimeMember {
  busy: readonly TimeSpan[];
  from: number;
  to: number;
  /** Kept free before and after each busy span. */
  bufferMin?: number;
}

/** The gaps of at least that many minutes. */
export function freeGaps({ busy, from, to, bufferMin = 0 }: FreeTimeMember, minutes: number): TimeSpan[] {
  const buffer = Math.max(0, bufferMin) * minuteMs;
  const taken = busy
    .map(({ startAt, endAt }) => ({ startAt: startAt - buffer, endAt: endAt + buffer }))
    .filter((span) => overlaps(span, { startAt: from, endAt: to }))
    .sort((a, b) => a.startAt - b.startAt);
  const gaps: TimeSpan[] = [];
  let freeFrom = from;
  for (const { startAt, endAt } of [...taken, { startAt: to, endAt: to }]) {
    if (startAt - freeFrom >= minutes * minuteMs) gaps.push({ startAt: freeFrom, endAt: startAt });
    freeFrom = Math.max(freeFrom, endAt);
  }
  return gaps;
}

/** The gaps that all of them have. */
export function sharedGaps(members: readonly FreeTimeMember[], minutes: number): TimeSpan[] {
  const [first, ...others] = members.map((member) => freeGaps(member, minutes));
  return others.reduce((kept, gaps) => commonTime(kept, gaps, minutes), first ?? []);
}

function commonTime(some: TimeSpan[], others: TimeSpan[], minutes: number): TimeSpan[] {
  return some
    .flatMap((a) => others.map((b) => ({ startAt: Math.max(a.startAt, b.startAt), endAt: Math.min(a.endAt, b.endAt) })))
    .filter(({ startAt, endAt }) => endAt - startAt >= minutes * minuteMs)
    .sort((a, b) => a.startAt - b.startAt);
}
