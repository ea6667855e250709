import { type Schedule, scheduleText } from '../../../../../../common/records/schedule.ts';
import { resolveZone } from '../../../../../../common/time/zone.ts';
import { lendDraft } from '../../../../data/drafts/drafts.ts';
import { holdOpen } from '../../../schedules/hold-open.ts';
import { chosenFor } from '../../../schedules/schedule-edit-params.ts';
import { formFromSchedule, nowScheduleForm, scheduleFormKey } from '../../../schedules/schedule-form.ts';
import { scheduleModes } from './schedule-mode.ts';

export function openScheduleMode(chatId: string): void {
  if (!scheduleModes.peek(chatId)) scheduleModes.set(chatId, { form: nowScheduleForm(Date.now(), resolveZone()) });
}

/** Puts a scheduled message into its chat's composer; what stood there comes back afterwards. */
export function editScheduleInComposer(schedule: Schedule): boolean {
  const { conversationId, spec } = schedule;
  const form = formFromSchedule(spec, Date.now(), resolveZone());
  if (!form || !conversationId) return false;
  scheduleModes.peek(conversationId)?.edit?.letGo();
  const edit = { schedule, original: scheduleFormKey(form), letGo: holdOpen(schedule.id) };
  scheduleModes.set(conversationId, { form, edit });
  lendDraft(conversationId, { text: scheduleText(schedule), level: chosenFor(schedule).level });
  return true;
}
