import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { isInSeconds, lastInstant } from '../schedules/schedule-spec.ts';

/** A time. In seconds, as scripts often have it, it would be one of January 1970: long due, and before everything. */
export const instantField = is
  .integer(0, lastInstant)
  .map((at, key) => (isInSeconds(at) ? rejectParam(key, 'a time in epoch milliseconds, not in seconds') : at));
