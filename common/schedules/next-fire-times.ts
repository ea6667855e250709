import { OstrelError } from '../errors.ts';
import { fireTimes, firstFire } from './next-fire.ts';
import { readScheduleSpec, type UncheckedSpec } from './schedule-fields.ts';
import { lastInstant, runsLeft } from './schedule-spec.ts';

export const maxPreviewTimes = 10;

interface PreviewOptions {
  count?: number;
  /** The runs made so far, which count against `maxRuns`. */
  runs?: number;
  /** The time planned already; it may have passed. */
  firstAt?: number;
}

/** The coming planned times, for previews and listings. */
export function nextFireTimes(
  given: UncheckedSpec,
  now: number,
  { count = 3, runs = 0, firstAt }: PreviewOptions = {},
): number[] {
  const spec = readScheduleSpec(given);
  if (typeof spec === 'string') throw new OstrelError('bad_request', spec, { details: { param: 'spec' } });

  const wanted = Math.min(Math.max(1, Math.floor(count)), maxPreviewTimes, runsLeft(spec, runs));
  if (wanted === 0) return [];
  const first = firstAt ?? firstFire(spec, now);
  if (first === undefined) return [];
  return [first, ...fireTimes(spec, Math.max(first, now), lastInstant, wanted - 1)];
}
