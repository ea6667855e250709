import { isPlainObject } from '../../../../../../common/json.ts';
import type { Schedule } from '../../../../../../common/records/schedule.ts';
import { takeDraftBack } from '../../../../data/drafts/drafts.ts';
import { SignalMap } from '../../../../data/signal-map.ts';
import { localKeys, readLocalJson, writeLocal } from '../../../../foundation/storage/local-store.ts';
import { ownsStorage } from '../../../../foundation/storage/storage-owner.ts';
import type { ScheduleForm } from '../../../schedules/schedule-form.ts';

export interface ScheduleMode {
  form: ScheduleForm;
  /** A schedule that is edited, and the key of its form, as they were opened. */
  edit?: { schedule: Schedule; original: string; letGo(): void };
}

const prefix = 'ot.draft.schedule.';

/** By chat: the composers that schedule their line instead of sending it. */
export const scheduleModes = new SignalMap<ScheduleMode>();

// The time belongs to the draft, and outlives the page with it: without it, the line would be sent at once.
for (const key of localKeys(prefix)) restoreMode(key.slice(prefix.length));
scheduleModes.watch((chatId) => {
  const mode = scheduleModes.peek(chatId);
  if (!mode?.edit && ownsStorage()) writeLocal(`${prefix}${chatId}`, mode && JSON.stringify(mode.form));
});

export function scheduleModeOf(chatId: string): ScheduleMode | undefined {
  return scheduleModes.get(chatId);
}

export function leaveScheduleMode(chatId: string): void {
  takeDraftBack(chatId);
  scheduleModes.peek(chatId)?.edit?.letGo();
  if (!scheduleModes.peek(chatId)?.edit || !restoreMode(chatId)) scheduleModes.delete(chatId);
}

function restoreMode(chatId: string): boolean {
  const form = readLocalJson(`${prefix}${chatId}`);
  if (!isForm(form)) return false;
  // Earlier versions had neither.
  form.monthDay ??= '1';
  form.opened ??= {};
  scheduleModes.set(chatId, { form });
  return true;
}

function isForm(value: unknown): value is ScheduleForm {
  if (!isPlainObject(value) || !Array.isArray(value.days)) return false;
  return ['kind', 'date', 'time', 'repeat', 'every', 'unit', 'clock', 'cron', 'start', 'end', 'tz'].every(
    (field) => typeof value[field] === 'string',
  );
}
