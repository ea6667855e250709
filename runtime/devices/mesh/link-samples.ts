import { dropUndefined } from '../../../common/columns.ts';
import type { LinkStats } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';

const kept = 5;
const freshMs = 5 * minuteMs;
const slowMs = 300;

interface Sample {
  ms: number;
  at: number;
  /** How far the other device's clock is ahead. */
  offsetMs?: number;
}

/** How long the way to each device takes there and back. */
export class LinkSamples {
  readonly #samples = new Map<string, { trips: Sample[]; timed: Sample[] }>();

  add(deviceId: string, sample: Sample): void {
    if (!(sample.ms >= 0 && Number.isFinite(sample.ms))) return;
    const { trips, timed } = this.#samples.get(deviceId) ?? { trips: [], timed: [] };
    const isTimed = sample.offsetMs !== undefined && Number.isFinite(sample.offsetMs);
    this.#samples.set(deviceId, {
      trips: [...trips, sample].slice(-kept),
      timed: (isTimed ? [...timed, sample] : timed).slice(-kept),
    });
  }

  read(deviceId: string, now: number): LinkStats | undefined {
    const isFresh = ({ at }: Sample) => Math.abs(now - at) <= freshMs;
    const byTime = (a: Sample, b: Sample) => a.ms - b.ms;
    const trips = this.#samples.get(deviceId)?.trips.filter(isFresh) ?? [];
    const timed = this.#samples.get(deviceId)?.timed.filter(isFresh).sort(byTime) ?? [];
    const middle = trips.toSorted(byTime)[Math.floor((trips.length - 1) / 2)];
    if (!middle) return undefined;
    const rttMs = Math.round(middle.ms);
    const offset = timed[0]?.offsetMs;
    return dropUndefined({
      rttMs,
      slow: rttMs >= slowMs || undefined,
      offsetMs: offset === undefined ? undefined : Math.round(offset),
      at: Math.max(...trips.map(({ at }) => at)),
    });
  }
}
