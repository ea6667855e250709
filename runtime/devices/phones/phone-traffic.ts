import { dropUndefined } from '../../../common/columns.ts';
import type { PhoneTraffic as TrafficEntry } from '../../../common/devices/relay-state.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';

export type PhonePath = 'direct' | 'relay';
type Tally = Record<PhonePath, number>;

const relayShare = 64 * mebibyte;

/** What each phone has moved each way since midnight, and how long it was linked. */
export class PhoneTraffic {
  readonly #bytes = new Map<string, Tally>();
  readonly #time = new Map<string, Tally>();
  /** How many channels are open. */
  readonly #open = new Map<string, Tally>();
  readonly #running = new Map<string, { path: PhonePath; at: number }>();
  #day: number;
  #nextDay: number;
  #since: number;

  constructor(
    private readonly log: Log,
    private readonly clock: Clock,
    /** A phone has moved more through the meeting server than its share. */
    private readonly onOver: () => void,
  ) {
    this.#since = clock.now();
    [this.#day, this.#nextDay] = dayOf(this.#since);
  }

  add(deviceId: string, path: PhonePath, bytes: number): void {
    if (!(bytes > 0)) return;
    this.#roll();
    const wasOver = this.#isOver(deviceId);
    tallyOf(this.#bytes, deviceId)[path] += bytes;
    if (!wasOver && this.#isOver(deviceId)) this.#tellOver();
  }

  /** Gives the function that says it has closed. */
  opened(deviceId: string, path: PhonePath): () => void {
    const change = (by: 1 | -1) => {
      this.#roll();
      tallyOf(this.#open, deviceId)[path] += by;
      this.#retime(deviceId, this.clock.now());
      if (!this.#running.has(deviceId)) this.#open.delete(deviceId);
    };
    let isOpen = true;
    change(1);
    return () => {
      if (isOpen) change(-1);
      isOpen = false;
    };
  }

  list(): Omit<TrafficEntry, 'name'>[] {
    this.#roll();
    return [...new Set([...this.#running.keys(), ...this.#bytes.keys()])].map((deviceId) =>
      dropUndefined({
        deviceId,
        via: this.#running.get(deviceId)?.path,
        ...(this.#bytes.get(deviceId) ?? { direct: 0, relay: 0 }),
        since: this.#since,
        overShare: this.#isOver(deviceId) || undefined,
      }),
    );
  }

  /** Writes down the day so far. */
  flush(): void {
    this.#roll();
    this.#retimeAll(this.clock.now());
    this.#report();
  }

  #isOver(deviceId: string): boolean {
    return (this.#bytes.get(deviceId)?.relay ?? 0) > relayShare;
  }

  #tellOver(): void {
    setImmediate(() => guarded(this.log, 'phone traffic: the state did not go out', this.onOver));
  }

  #roll(): void {
    const now = this.clock.now();
    if (now >= this.#day && now < this.#nextDay) return;
    const isNewDay = now >= this.#nextDay;
    this.#retimeAll(isNewDay ? this.#nextDay : now);
    this.#report();
    const wasOver = [...this.#bytes.keys()].some((deviceId) => this.#isOver(deviceId));
    this.#bytes.clear();
    this.#time.clear();
    [this.#day, this.#nextDay] = dayOf(now);
    this.#since = this.#day;
    // Days that the PC slept through count for nobody.
    if (isNewDay) for (const running of this.#running.values()) running.at = this.#day;
    if (wasOver) this.#tellOver();
  }

  #retimeAll(at: number): void {
    for (const deviceId of [...this.#running.keys()]) this.#retime(deviceId, at);
  }

  /** Counts the time up to `at` for the path that was in use, and goes on with the one in use now. */
  #retime(deviceId: string, at: number): void {
    const running = this.#running.get(deviceId);
    if (running && at > running.at) tallyOf(this.#time, deviceId)[running.path] += at - running.at;
    const { direct = 0, relay = 0 } = this.#open.get(deviceId) ?? {};
    if (direct + relay === 0) this.#running.delete(deviceId);
    else this.#running.set(deviceId, { path: direct > 0 ? 'direct' : 'relay', at });
  }

  #report(): void {
    const ids = [...new Set([...this.#bytes.keys(), ...this.#time.keys()])];
    if (ids.length === 0) return;
    const phones = ids.map((deviceId) => {
      const time = this.#time.get(deviceId);
      return dropUndefined({
        deviceId,
        ...(this.#bytes.get(deviceId) ?? { direct: 0, relay: 0 }),
        directMs: time?.direct,
        relayMs: time?.relay,
        overShare: this.#isOver(deviceId) || undefined,
      });
    });
    const sum = (path: PhonePath) => [...this.#time.values()].reduce((total, time) => total + time[path], 0);
    const [direct, all] = [sum('direct'), sum('direct') + sum('relay')];
    const directShare = all > 0 ? Math.round((100 * direct) / all) : undefined;
    const day = localDate(this.#day, undefined);
    const since = new Date(this.#since).toISOString();
    this.log.info('phone traffic', dropUndefined({ day, since, phones, directShare }));
  }
}

function tallyOf(tallies: Map<string, Tally>, deviceId: string): Tally {
  const tally = tallies.get(deviceId) ?? { direct: 0, relay: 0 };
  tallies.set(deviceId, tally);
  return tally;
}

/** The local midnights around it. */
function dayOf(at: number): [number, number] {
  const date = localDate(at, undefined);
  return [localInstant(date, 0, undefined), localInstant(addDays(date, 1), 0, undefined)];
}
