import { messageLevels } from '../chats/line-levels.ts';
import { maxBodyLength } from '../chats/line-limits.ts';
import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { isPlainObject } from '../json.ts';
import type { ScheduleSpec } from '../schedules/schedule-spec.ts';

/** Handlers that post a line themselves put its keys into the vault, for that chat. */
export const bodyField = is.lines(maxBodyLength, { allowEmpty: true });

/** Its taker looks the files up in the store. */
export const attachmentsField = is
  .anything<readonly { fileId: string; name?: string; durationMs?: number }[] | null>()
  .schema({ type: ['array', 'null'] });

/** What a person pasted into the text, as `pastedIn` takes it: it may be somebody else's words. */
export const pastedField = is.anything();

/** How loud a scheduled message is. */
export const scheduledLevelField = is.oneOf(messageLevels).maybe();

export const scheduleSpecForms = 'a schedule spec ({at} | {cron} | {everyMs} | {times})';

/** The scheduler checks what is in it. */
export const scheduleSpecField = is
  .anything<ScheduleSpec>()
  .map((spec) => (isPlainObject(spec) ? spec : rejectParam('spec', scheduleSpecForms)));

/** A model id, or "auto". */
export function isModelChoice(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.:/@+~=,-]{1,200}$/.test(value);
}
