import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { weekdayWords } from '../../../common/schedules/schedule-from-input.ts';
import { catchUpModes } from '../../../common/schedules/schedule-spec.ts';
import { maxClockTimes } from '../../../common/schedules/validate-schedule-spec.ts';

const clockTime: JsonSchema = { type: 'string' };
const text = (description: string): JsonSchema => ({ type: 'string', description });

/** What agents' tools take for "when"; `scheduleFromInput` reads it. */
export const scheduleInputSchema: JsonSchema = {
  type: 'object',
  description: '{"at": time} once, or {"repeat": {…}}.',
  additionalProperties: false,
  properties: {
    at: text(`ISO ("2026-11-20T09:00", in the person's time zone) or from now ("+2h", "2d").`),
    repeat: {
      type: 'object',
      description: 'One of every, times or cron; days, window, start, until, count narrow it.',
      additionalProperties: false,
      properties: {
        every: text('Interval: "30m", "2h", "1d", "2w".'),
        times: {
          type: 'array',
          description: 'Clock times each day, e.g. ["09:00", "18:00"].',
          items: clockTime,
          minItems: 1,
          maxItems: maxClockTimes,
        },
        days: { type: 'array', items: { type: 'string', enum: weekdayWords }, minItems: 1, maxItems: 7 },
        window: {
          type: 'object',
          description: 'Only between from and to.',
          properties: { from: clockTime, to: clockTime },
          required: ['from', 'to'],
        },
        cron: text('5-field cron, local time.'),
        start: text('First run not before; default now.'),
        until: text('Last day or time.'),
        count: { type: 'integer', description: 'Runs in total.', minimum: 1, maximum: 10_000 },
        ifMissed: {
          type: 'string',
          description: 'After the PC was off: once (default), all or skip.',
          enum: catchUpModes,
        },
      },
    },
    tz: text('IANA time zone.'),
  },
};
