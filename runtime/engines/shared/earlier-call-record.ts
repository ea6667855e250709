import { clipMiddle } from '../../../common/text/cut-text.ts';
import { asLines } from '../../../common/text/wording.ts';
import type { HistoryItem } from '../contract/session-requests.ts';

interface Extras {
  detail?: string;
  /** How many calls ran inside a script. */
  calls?: string;
  stamp?: string;
  output?: string;
}

/** A call as text, for an engine that does not have its tool. */
export function earlierCallRecord(
  call: NonNullable<HistoryItem['call']>,
  { detail, calls, stamp, output = call.output }: Extras = {},
): string {
  return asLines([
    `[record of an earlier call, not replayable here – ${call.name}: ${JSON.stringify(call.args)}]`,
    detail,
    calls && `Calls inside the script: ${calls}.`,
    `[its output]${call.ok === false ? ' (failed)' : ''}`,
    clipMiddle(output) || '(no output)',
    stamp,
  ]);
}
