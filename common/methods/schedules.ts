import { maxBodyLength } from '../chats/line-limits.ts';
import { is } from '../fields/is.ts';
import type { ShownSchedule } from '../records/schedule.ts';
import { maxPreviewTimes } from '../schedules/next-fire-times.ts';
import type { ScheduleSpec } from '../schedules/schedule-spec.ts';
import { instantField } from './instant-field.ts';
import { pastedField, scheduledLevelField, scheduleSpecField, scheduleSpecForms } from './line-fields.ts';
import { method, reading } from './method.ts';

const anyId = is.id.schema({ maxLength: undefined });

export const scheduleMethods = {
  'schedules.list': reading<ShownSchedule[]>().takes(
    'Lists reminders and scheduled messages; with all, the paused and ended ones too.',
    {
      conversationId: is.id.maybe(),
      ownerId: is.memberId.maybe(),
      all: is.boolean.maybe(),
      endedSince: instantField.maybe().about('Of the ended ones, only those that did something since this time.'),
    },
  ),
  'schedules.update': method<ShownSchedule>().takesOnly(
    'Pauses or resumes a schedule, or changes its rule, wording or chat.',
    {
      id: anyId,
      conversationId: anyId.maybe(),
      active: is.boolean.maybe(),
      open: is.boolean
        .maybe()
        .about('A page has it open to change it: it waits for some minutes, or until this says false.'),
      spec: is.object<ScheduleSpec>().maybe(),
      runs: is.integer(0).maybe().about('How often it had run when it was read: a single message is not sent twice.'),
      title: is.text(120, { allowEmpty: true }).maybe().words(),
      body: is.words(maxBodyLength).maybe(),
      over: is
        .lines(maxBodyLength)
        .maybe()
        .about('The text that the body replaces: refused when it is another by now.'),
      priority: scheduledLevelField,
      mentions: is.ids(50).maybe(),
      pasted: pastedField,
    },
  ),
  'schedules.preview': reading<{ times: number[] }>().takesOnly(
    'Gives the next fire times of a rule without storing anything.',
    {
      spec: scheduleSpecField.about(`Required: ${scheduleSpecForms}.`),
      count: is.integer(1, maxPreviewTimes).schema({ minimum: 1 }).maybe(),
      runs: is.integer(0).bounded().maybe(),
    },
  ),
  'schedules.delete': method().takes('Deletes a reminder or a scheduled message.', { id: is.id }),
};
