import { expect, onTestFinished, test, vi } from 'vitest';
import type { Schedule } from '../../../../common/records/schedule.ts';
import { monthDays } from '../../../../common/schedules/repeat-words.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { RpcError } from '../../foundation/link/rpc-error.ts';
import { saveScheduleEdit, scheduleEditParams } from './schedule-edit-params.ts';
import type { ScheduleForm } from './schedule-form.ts';
import { formFromSchedule, nowScheduleForm, scheduleFromForm, schedulePresets } from './schedule-form.ts';
import { schedulePhrase } from './schedule-phrase.ts';

const tz = 'Europe/Berlin';
/** A Wednesday, 10:20:30 in Berlin. */
const now = Date.parse('2026-03-04T09:20:30Z');
const formOf = (fields: Partial<ScheduleForm>) => ({ ...nowScheduleForm(now, tz), ...fields });
const repeat = (fields: Partial<ScheduleForm>) => formOf({ kind: 'repeat', ...fields });

test.each([
  [formOf({}), 'today at 11:20'],
  [formOf({ date: '2026-03-05', time: '09:00' }), 'tomorrow at 09:00'],
  [formOf({ date: '2027-01-05' }), 'on Tue 5 Jan 2027 at 11:20'],
  [repeat({}), 'every day at 09:00'],
  [repeat({ days: [6, 0] }), 'every weekend at 09:00'],
  [
    repeat({ days: [3, 1], start: '2026-03-09T00:00', end: '2026-04-01' }),
    'on Mon, Wed at 09:00 from Mon 9 Mar until Wed 1 Apr',
  ],
  [repeat({ repeat: 'every', every: '90', unit: 'minutes' }), 'every 90 minutes'],
  [repeat({ repeat: 'every', every: '120', unit: 'minutes' }), 'every 2 hours'],
  [repeat({ repeat: 'cron', cron: ' 0 9  * * 1-5' }), 'every weekday at 09:00'],
  [repeat({ repeat: 'cron', cron: '0 9 * * 7' }), 'every Sunday at 09:00'],
  [repeat({ repeat: 'month' }), 'on the 1st of every month at 09:00'],
  [repeat({ repeat: 'month', monthDay: 'L', clock: '17:30' }), 'on the last day of every month at 17:30'],
  [repeat({ repeat: 'cron', cron: '0 9 13 * 5' }), 'on the cron rule 0 9 13 * 5'],
])('a form is put into words, and its schedule opens as the same form: %#', (form, words) => {
  const spec = scheduleFromForm(form, now).spec!;
  expect(schedulePhrase(spec, tz, now)).toBe(words);
  expect(scheduleFromForm(formFromSchedule(spec, now, 'UTC')!, now)).toEqual({ spec });
});

test.each<[ScheduleSpec, string]>([
  [{ times: ['09:00'], tz }, 'every day at 09:00, Berlin time'],
  [{ at: now, tz }, 'today at 10:20, Berlin time'],
  [{ everyMs: hourMs, tz }, 'every hour'],
  [{ everyMs: hourMs, window: { from: '09:00', to: '17:00' }, tz }, 'every hour between 09:00–17:00, Berlin time'],
  [{ times: ['09:00'], tz: 'Europe/Lisbon' }, 'every day at 09:00'],
])('on a clock of London, %j names its zone where it means another time', (spec, words) => {
  expect(schedulePhrase(spec, 'Europe/London', now)).toBe(words);
});

test.each(monthDays.map(({ value, name }) => [value, name]))(
  'every month on day %s has its words, and opens as it was picked',
  (monthDay, name) => {
    const form = repeat({ repeat: 'month', monthDay });
    const { spec = {} } = scheduleFromForm(form, now);
    expect(schedulePhrase(spec, tz, now)).toBe(`on the ${name} of every month at 09:00`);
    expect(formFromSchedule(spec, now, tz)).toEqual({ ...form, opened: spec });
  },
);

test.each([
  [formOf({ time: '10:20' }), 'in the future'],
  [formOf({ date: '2026-03-29', time: '02:30' }), 'a date and a time'],
  [formOf({ date: '2026-04-31' }), 'a date and a time'],
  [repeat({ end: '2026-03-03' }), 'has passed'],
  [repeat({ start: '2026-03-09T00:00', end: '2026-03-08' }), 'before the start'],
  [repeat({ days: [] }), 'at least one day'],
  [repeat({ repeat: 'every', every: '1.5' }), 'a whole number'],
  [repeat({ repeat: 'cron', cron: '0 9' }), '5 fields'],
])('a form that makes no schedule says why: %#', (form, words) => {
  expect(scheduleFromForm(form, now).error).toContain(words);
});

test.each([
  ['2026-03-07', '2026-03-09'],
  ['2026-03-08', '2026-03-16'],
  ['2026-03-09', '2026-03-16'],
])('on %s, next Monday is %s', (today, monday) => {
  expect(schedulePresets(Date.parse(`${today}T12:00Z`), tz).at(-1)?.date).toBe(monday);
});

const anHourAgo = now - hourMs - 30_000;
const untilSaturday = Date.parse('2026-03-07T23:00Z') - 1;

test.each<[ScheduleSpec, Partial<ScheduleForm>, ScheduleSpec]>([
  [{ times: ['09:00'], catchUp: 'skip' }, { clock: '10:00' }, { times: ['10:00'] }],
  [{ at: now + hourMs, catchUp: 'all' }, { date: '2026-03-05' }, { at: now - 30_000 + 25 * hourMs }],
  [{ everyMs: 2 * hourMs, at: anHourAgo, catchUp: 'once' }, { end: '2026-03-07' }, { until: untilSaturday }],
  [{ times: ['09:00'], until: now + 90 * hourMs, catchUp: 'once' }, { days: [1] }, { days: [1] }],
])('a changed or copied schedule keeps what the form does not show: %j', (opened, changed, difference) => {
  const form = { ...formFromSchedule(opened, now, tz)!, ...changed };
  expect(scheduleFromForm(form, now)).toEqual({ spec: { ...opened, ...difference, tz } });
});

test('an interval with weekdays is told whole, and no form drops them', () => {
  const spec = { at: now, everyMs: 2 * hourMs, days: [1, 2, 3, 4, 5] };
  expect(schedulePhrase(spec, tz, now)).toBe('every 2 hours on weekdays');
  expect(formFromSchedule(spec, now, tz)).toBeUndefined();
  expect(formFromSchedule({ everyMs: 90_000 }, now, tz)).toBeUndefined();
  expect(schedulePhrase({ cron: '0 9 1 * *', days: [1] }, tz, now)).toBe(
    'on the 1st of every month at 09:00, only on Mondays',
  );
});

test('an edit sends only what changed', () => {
  const schedule = { id: 's', kind: 'message', conversationId: 'c', payload: { body: 'Hi' } } as Schedule;
  const same = { body: 'Hi ', level: 'normal' as const, conversationId: 'c', pasted: undefined };
  expect(scheduleEditParams(schedule, same)).toBeUndefined();
  expect(scheduleEditParams(schedule, { ...same, body: 'Ho' })).toEqual({ id: 's', body: 'Ho' });
});

test('a text that was changed meanwhile is told, and replaced by the next save of the same edit', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  const conflict = new RpcError({ code: 'conflict', message: 'Changed', details: { text: 'Hey' } });
  const call = vi.spyOn(rpc, 'call').mockRejectedValueOnce(conflict).mockResolvedValue({});
  const opened = (body: string) => ({ id: 's', kind: 'message', payload: { body } }) as Schedule;
  const save = (schedule: Schedule) => saveScheduleEdit(schedule, { body: 'Ho', level: 'normal', pasted: undefined });
  const first = opened('Hi');
  await expect(save(first)).rejects.toThrow('Changed');
  await save(opened('Hello'));
  await save(first);
  expect(call.mock.calls.map(([, params]) => params)).toMatchObject([
    { over: 'Hi' },
    { over: 'Hello' },
    { over: 'Hey' },
  ]);
});
