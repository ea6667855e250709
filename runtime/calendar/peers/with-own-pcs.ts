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

/** Those that cannot be reached now say nothing. */
export async function askOwnPcs(
  services: Services,
  op: 'busy' | 'list',
  { from, to, signal }: Asked,
): Promise<{ pc: string; answer: BusyAnswer }[]> {
  const { pcs, devices, log } = services;
  const self = pcs.self();
  // Another CEO's PC keeps the company's records too, but its calendars are theirs.
  const online = pcs.own().filter((pc) => isOwnDevice(pc, self) && devices.isOnline(pc.id));
  const answers = await Promise.all(
    online.map(({ id: deviceId, name: pc }) => {
      const timeUp = AbortSignal.timeout(waitMs);
      const ask = () =>
        askPcCalendar(
          services,
          { deviceId, name: pc, pc },
          { op, from, to },
          signal ? AbortSignal.any([signal, timeUp]) : timeUp,
        );
      return guardedAsync(log, 'calendars of another PC not read', ask, { deviceId });
    }),
  );
  return answers.flatMap((answer, at) => (answer ? { pc: online[at]?.name ?? '', answer } : []));
}

/** Most of it is the same on all PCs. */
function distinct(spans: readonly TimeSpan[]): TimeSpan[] {
  const known = new Map(spans.map((span) => [`${span.startAt} ${span.endAt}`, span]));
  return [...known.values()].sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt);
}
