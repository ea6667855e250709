import { dropUndefined } from '../../../common/columns.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { isOwnDevice } from '../../../common/records/device.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { BusyAnswer } from '../who/busy-answer.ts';
import { askPcCalendar } from './ask-pc-calendar.ts';

interface Asked {
  from: number;
  to: number;
  signal?: AbortSignal;
}

/** Each may have to read its calendars first. */
const waitMs = 12 * secondMs;
/** By PC, whether calendars were connected there when it was last asked. */
const connected = 'calendar.connected-there';

/** The person's time with what their other PCs know of it: each reads the calendars that were connected there. */
export async function withOwnPcs(services: Services, here: BusyAnswer, asked: Asked): Promise<BusyAnswer> {
  const answers = [here, ...(await askOwnPcs(services, 'busy', asked)).map(({ answer }) => answer)];
  const all = (name: 'busy' | 'fixed') => distinct(answers.flatMap((one) => one[name]));
  const unread = [...new Set(answers.flatMap((one) => one.unread ?? []))];
  return dropUndefined<BusyAnswer>({
    ...here,
    busy: all('busy'),
    fixed: all('fixed'),
    unread: unread.length > 0 ? unread : undefined,
  });
}

/** One that cannot be reached now leaves its calendars unread. Without any there, it says nothing. */
export async function askOwnPcs(
  services: Services,
  op: 'busy' | 'list',
  { from, to, signal }: Asked,
): Promise<{ pc: string; answer: BusyAnswer }[]> {
  const { pcs, devices, log, kv, clock } = services;
  const self = pcs.self();
  // Another CEO's PC keeps the company's records too, but its calendars are theirs.
  const own = pcs.own().filter((pc) => isOwnDevice(pc, self));
  const answers = await Promise.all(
    own.map(async ({ id: deviceId, name: pc }) => {
      const timeUp = AbortSignal.timeout(waitMs);
      const ask = () =>
        askPcCalendar(
          services,
          { deviceId, name: pc, pc },
          { op, from, to },
          signal ? AbortSignal.any([signal, timeUp]) : timeUp,
        );
      const failure = 'calendars of another PC not read';
      const answer = devices.isOnline(deviceId) ? await guardedAsync(log, failure, ask, { deviceId }) : undefined;
      if (!answer) return kv.has(connected, deviceId) ? { pc, answer: unreadOn(pc) } : [];
      if (!answer.connects) kv.delete(connected, deviceId);
      else if (!kv.has(connected, deviceId)) kv.set(connected, deviceId, true, clock.now());
      return { pc, answer };
    }),
  );
  return answers.flat();
}

function unreadOn(pc: string): BusyAnswer {
  return { tz: 'UTC', bufferMin: 0, busy: [], fixed: [], unread: [`Calendars on ${pc}, which can't be reached`] };
}

/** Most of it is the same on all PCs. */
function distinct(spans: readonly TimeSpan[]): TimeSpan[] {
  const known = new Map(spans.map((span) => [`${span.startAt} ${span.endAt}`, span]));
  return [...known.values()].sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt);
}
