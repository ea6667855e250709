// A member's PC says when its lines were written. That is believed of a time in which it could not hand them in: whoever is
// linked hands in what they write at once, and nobody puts a line into a talk of last week.
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';

/** `to`: when it was last seen to be so. */
interface Linked {
  from: number;
  to: number;
}

const place = 'members.linked';
const noteMs = 10 * minuteMs;
/** As long as a line may be on its way. */
const onTheWayMs = minuteMs;
const mostKept = 100;

type Needs = Pick<Services, 'clock' | 'devices' | 'kv' | 'numbers'>;

/** Notes when the PCs of members are linked with this one. */
export function noteLinkedTimes(
  services: Pick<Services, 'clock' | 'kv' | 'pcs' | 'sync'>,
  timers: Timers = unrefTimers,
): () => void {
  const { clock, kv, pcs, sync } = services;
  const linked = new Set<string>();
  const note = (deviceId: string, isNew = false) => {
    const [now, known] = [clock.now(), kv.get<Linked[]>(place, deviceId) ?? []];
    const last = known.at(-1);
    // This PC has slept since, and heard nobody.
    const goesOn = !isNew && last && Math.abs(now - last.to) < 2 * noteMs;
    const all = goesOn ? [...known.slice(0, -1), { from: last.from, to: now }] : [...known, { from: now, to: now }];
    const [first, second, ...rest] = all;
    const isFull = all.length > mostKept && first && second;
    kv.set(place, deviceId, isFull ? [{ from: first.from, to: second.to }, ...rest] : all, now);
  };
  let timer: unknown;
  const noteAll = () => {
    for (const id of linked) note(id);
    timer = timers.set(noteAll, noteMs);
  };
  noteAll();
  const leave = sync.links.join({
    online(deviceId) {
      const pc = pcs.store.get(deviceId);
      if (pc?.kind !== 'pc' || pcs.memberAt(pc) === undefined) return;
      linked.add(deviceId);
      note(deviceId, true);
    },
    offline: (deviceId) => void (linked.delete(deviceId) && note(deviceId)),
  });
  return () => {
    leave();
    timers.clear(timer);
    for (const id of linked) note(id);
  };
}

/** When something was made on that PC: as it says, if it could not hand it in before, else now. */
export function madeAt({ clock, devices, kv, numbers }: Needs, deviceId: string, said: number | undefined): number {
  const now = clock.now();
  const joinedAt = numbers.deviceByRef(deviceId)?.addedAt ?? 0;
  if (said === undefined || !(said < now && said >= joinedAt)) return now;
  const times = kv.get<Linked[]>(place, deviceId) ?? [];
  const last = times.at(-1);
  if (last && devices.isOnline(deviceId) && Math.abs(now - last.to) < 2 * noteMs) last.to = now;
  return times.some(({ from, to }) => said >= from && said < to - onTheWayMs) ? now : said;
}
