import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asText, isPlainObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { isStamp } from '../../../../common/stamps.ts';
import { dayMs } from '../../../../common/time/durations.ts';

/** A record as a PC sends it: the row of its table, or null for one that is gone. */
export interface Unit {
  k: string;
  id: string;
  /** The stamp of its last change. */
  v: string;
  at: number;
  s: JsonObject | null;
}

export const replicaWindowMs = 14 * dayMs;
/** No record of the runtime comes near it. */
const maxStateChars = 4 * mebibyte;
const latestTime = 8.64e15;
/** A PC claims to have sent a record that is skipped here, and never sends it again: this must not be stricter than a PC. */
const maxKeyLength = 1100;

export function readUnit(value: unknown): Unit | undefined {
  const { k, id, v, at, s } = asObject(value);
  const isNamed = /^[a-z_.-]{1,40}$/.test(asText(k)) && asText(id).length > 0 && asText(id).length <= maxKeyLength;
  // No later change could ever replace one from beyond all time.
  return isNamed && isStamp(v) && isTime(at) && (s === null || isPlainObject(s)) ? (value as Unit) : undefined;
}

export function isTime(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 && value <= latestTime;
}

export function isHuge({ s }: Unit): boolean {
  return s !== null && JSON.stringify(s).length > maxStateChars;
}

/** A phone has the last two weeks and whatever is still open. It remembers of each removed record that it is gone. */
export function keepsUnit({ k, s }: Pick<Unit, 'k' | 's'>, now: number): boolean {
  if (!s) return true;
  const isRecent = (time: unknown) => (asNumber(time) ?? 0) >= now - replicaWindowMs;
  if (k === 'knowledge') return false;
  if (k === 'messages') return isRecent(s.created_at);
  return k !== 'tasks' || !['done', 'dropped', 'cancelled'].includes(asText(s.status)) || isRecent(s.updated_at);
}
