import { eachField } from '../../common/columns.ts';
import { asObject, asText } from '../../common/json.ts';
import { cleanLine, firstChars } from '../../common/text/cut-text.ts';
import { dayMs } from '../../common/time/durations.ts';

/** The person's last press of Stop or Resume. */
export interface Press {
  stopped: boolean;
  /** 0 when neither was ever pressed. */
  at: number;
  /** The name of the device that it was pressed on, when that is not this PC. */
  from?: string;
}

const nameChars = 60;

/** Clocks differ, but after a press at the end of all time no other would ever hold. */
const farthestAheadMs = 365 * dayMs;

/** As another PC tells it. */
export function readPress(told: unknown, now: number): Press | undefined {
  const { stopped, at, from } = asObject(told);
  if (typeof stopped !== 'boolean' || !Number.isSafeInteger(at)) return undefined;
  const pressedAt = Math.min(Number(at), now + farthestAheadMs);
  return eachField<Press>({
    stopped,
    at: pressedAt,
    from: firstChars(cleanLine(asText(from)), nameChars) || undefined,
  });
}
