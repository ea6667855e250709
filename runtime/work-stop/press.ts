import { dropUndefined } from '../../common/columns.ts';
import { asObject, asText } from '../../common/json.ts';
import { cleanLine, firstChars } from '../../common/text/cut-text.ts';

/** The person's last press of Stop or Resume. */
export interface Press {
  stopped: boolean;
  /** 0 when neither was ever pressed. */
  at: number;
  /** The name of the device that it was pressed on, when that is not this PC. */
  from?: string;
}

const nameChars = 60;

/** As another PC tells it. */
export function readPress(told: unknown): Press | undefined {
  const { stopped, at, from } = asObject(told);
  if (typeof stopped !== 'boolean' || !Number.isSafeInteger(at)) return undefined;
  return dropUndefined({ stopped, at: Number(at), from: firstChars(cleanLine(asText(from)), nameChars) || undefined });
}
