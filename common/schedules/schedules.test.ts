import { expect, test } from 'vitest';
import { todoRepeatSpec } from '../tasks/todo-repeat.ts';
import { parseWhen } from '../time/parse-when.ts';
import { nextCronTime } from './cron.ts';
import { fireTimes, nextFire, nextTodoRepeat } from './next-fire.ts';
import { nextFireTimes } from './next-fire-times.ts';
import { cronWords, monthDays } from './repeat-words.ts';
import { type UncheckedSpec, validateScheduleSpec } from './schedule-fields.ts';
import { describeSchedule, isoInZone, scheduleFromInput } from './schedule-for-agents.ts';

const tz = 'Europe/Berlin';
/** Monday, 10:00 in Berlin. */
const now = Date.parse('2026-03-02T09:00Z');
const hour = 3_600_000;

test.each<[UncheckedSpec, string]>([
  [{ tz }, 'A schedule needs'],
  [{ cron: '* * * * *', times: ['09:00'] }, 'Use only one of'],
  [{ everyMs: 59_999 }, '"everyMs" must be at least 60000 ms.'],
  [{ everyMs: '60000' }, '"everyMs" must be'],
  [{ cron: '61 * * * *' }, 'Invalid cron expression.'],
  [{ cron: '* * * * * *' }, 'Invalid cron expression.'],
  [{ cron: '0 9 * * *', tz: 'Mars/Olympus' }, 'Unknown time zone.'],
  [{ times: ['09:00', '09:00'] }, '"times" must list 1 to 24 different HH:MM times.'],
  [{ times: ['9:00'] }, '"times" must list'],
  [{ at: now, window: { from: '09:00' } }, 'Window times must be HH:MM.'],
  [{ at: now, except: '2026-03-02' }, 'Excluded dates must be YYYY-MM-DD.'],
  [{ at: now, days: [7] }, '"days" must list weekdays'],
  [{ at: 'tomorrow' }, '"at" must be a time'],
  [{ at: now, until: 1e18 }, '"until" must be a time'],
  [{ at: now, maxRuns: 'few' }, '"maxRuns" must be'],
])('%j is refused', (spec, problem) => {
  expect(validateScheduleSpec(spec)).toContain(problem);
});

test.each<[unknown, string, string]>([
  [{ at: '2026-11-20T09:00' }, 'once 2026-11-20T09:00+01:00', '2026-11-20T09:00+01:00'],
  [{ at: '+2h', tz: 'America/St_Johns' }, 'once 2026-03-02T07:30-03:30', '2026-03-02T07:30-03:30'],
  [{ repeat: { every: '1.5 hrs' }, tz: 'UTC' }, 'every 90m', '2026-03-02T10:30Z'],
  [
    { repeat: { every: '14d', start: 'tomorrow at 9', count: 4, ifMissed: 'skip' } },
    'every 2w · 4 runs in total · if missed: skip',
    '2026-03-03T09:00+01:00',
  ],
  [
    { repeat: { times: ['18:00', ' 9:00', '09:00'], days: ['Friday', 'wed'], until: 'Friday' } },
    'daily at 09:00, 18:00 on Wed, Fri · until 2026-03-06T23:59+01:00',
    '2026-03-04T09:00+01:00',
  ],
  [{ repeat: { every: 'week' }, tz: 'UTC' }, 'every 1w', '2026-03-09T09:00Z'],
  [{ repeat: { every: 'daily', times: ['9 am', '12:30 p.m.'] } }, 'daily at 09:00, 12:30', '2026-03-02T12:30+01:00'],
  [{ repeat: { every: '1w', days: ['fri'], times: ['12am'] } }, 'daily at 00:00 on Fri', '2026-03-06T00:00+01:00'],
  [
    { repeat: { cron: ' 0 * * * * ', window: { from: '22:00', to: '6:00' }, start: '2026-04-01T23:00' } },
    'every hour · between 22:00–06:00',
    '2026-04-01T23:00+02:00',
  ],
])('the input %j reads as "%s"', (input, words, first) => {
  const spec = scheduleFromInput(input, now, tz);
  if (typeof spec === 'string') throw new Error(spec);
  expect([describeSchedule(spec), isoInZone(nextFire(spec, now)!, spec.tz)]).toEqual([words, first]);
});

test.each<[unknown, string]>([
  [{ at: '2h', repeat: {} }, 'Give when:'],
  [{ at: '2h', tz: 'Nowhere' }, 'Unknown time zone.'],
  [{ at: 'soon' }, 'Cannot read the time "soon".'],
  [{ at: '2026-03-02T09:58' }, 'That time is in the past.'],
  [{ at: 'Friday afternoon' }, '"Friday afternoon" names no clock time'],
  [{ repeat: { every: '1d', start: 'tomorrow' } }, '"tomorrow" names no clock time'],
  [{ repeat: {} }, 'A repeat needs'],
  [{ repeat: { every: '1h', cron: '* * * * *' } }, 'Use only one of "every"'],
  [{ repeat: { every: '1h', start: 'soon' } }, 'Cannot read the start "soon".'],
  [{ repeat: { every: 'week', times: ['09:00'] } }, 'Use only one of "every"'],
  [{ repeat: { every: 'month' } }, 'Cannot read "every": "month"'],
  [{ repeat: { every: 'm' } }, 'Cannot read "every": "m"'],
  [{ repeat: { every: '0m' } }, 'Cannot read "every": "0m"'],
  [{ repeat: { every: '0.5m' } }, 'Repeat at most every minute.'],
  [{ repeat: { times: ['24:00'] } }, '"times" must be clock times'],
  [{ repeat: { every: '1h', days: ['someday'] } }, '"days" must be weekday names'],
  [{ repeat: { every: '1h', until: 'never' } }, 'Cannot read "until": "never".'],
  [{ repeat: { every: '1h', window: { from: 'noon', to: '18:00' } } }, 'Window times must be HH:MM.'],
  [{ repeat: { times: ['09:00'], window: { from: '10:00', to: '11:00' } } }, 'That schedule never fires.'],
  [{ repeat: { cron: '0 0 30 2 *' } }, 'That schedule never fires.'],
])('the input %j is refused', (input, problem) => {
  expect(scheduleFromInput(input, now, tz)).toContain(problem);
});

test.each<[UncheckedSpec, Parameters<typeof nextFireTimes>[2], number[]]>([
  [{ everyMs: hour, cron: null }, {}, [1, 2, 3]],
  [{ everyMs: hour }, { count: 50 }, [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]],
  [{ everyMs: hour, maxRuns: 5 }, { runs: 3 }, [1, 2]],
  [{ everyMs: hour, maxRuns: 5 }, { runs: 6 }, []],
  [{ everyMs: hour, at: now - 5 * hour }, { firstAt: now - 5 * hour }, [-5, 1, 2]],
  [{ everyMs: 1e300 }, {}, []],
  [{ at: now - hour }, {}, [-1]],
  [{ at: now - hour, until: now - 2 * hour }, {}, []],
  [{ at: now + hour, except: ['2026-03-02'], tz }, {}, []],
])('the coming times of %j with %j', (spec, options, hours) => {
  expect(nextFireTimes(spec, now, options).map((at) => (at - now) / hour)).toEqual(hours);
});

test.each([
  ['2026-03-22T09:00', { every: '2w' }, ['2026-04-05T09:00+02:00', '2026-04-19T09:00+02:00']],
  ['2026-10-24T09:00', { every: '1d' }, ['2026-10-25T09:00+01:00', '2026-10-26T09:00+01:00']],
  [
    '2026-03-28T02:30',
    { every: '1d', start: '2026-03-28T02:30' },
    ['2026-03-29T03:30+02:00', '2026-03-30T02:30+02:00'],
  ],
  ['2026-10-24T02:30', { every: '1d' }, ['2026-10-25T02:30+01:00', '2026-10-26T02:30+01:00']],
  ['2026-03-28T09:00', { every: '36h' }, ['2026-03-29T22:00+02:00', '2026-03-31T10:00+02:00']],
])('over a change of the clocks, from %s on, %j keeps its time on the clock', (start, repeat, expected) => {
  const from = parseWhen(start, now, tz)!;
  const spec = scheduleFromInput({ repeat }, from, tz);
  if (typeof spec === 'string') throw new Error(spec);
  const times = fireTimes(spec, from, from + 100 * 24 * hour, 2);
  expect(times.map((at) => isoInZone(at, tz))).toEqual(expected);
});

test.each<[unknown, string]>([
  ['daily', '2026-03-07T07:30+01:00'],
  ['weekdays', '2026-03-09T07:30+01:00'],
  ['weekly', '2026-03-13T07:30+01:00'],
  [{ times: ['12:00'], tz }, '2026-03-06T12:00+01:00'],
  [{ times: 'broken' }, '2026-03-03T10:00+01:00'],
])('a timer for Friday 07:30 that repeats %j, done early, moves to %s', (repeat, expected) => {
  const at = Date.parse('2026-03-06T07:30+01:00');
  const spec = todoRepeatSpec({ type: 'timer', repeat }, at, tz)!;
  expect(isoInZone(nextTodoRepeat(spec, at, now), tz)).toBe(expected);
});

test.each([
  ['0 9 1 * *', 'on the 1st of every month at 09:00'],
  ['30 8 1,15 * ?', 'on the 1st and 15th of every month at 08:30'],
  ['0 18 L * *', 'on the last day of every month at 18:00'],
  ['0 9 1 */3 *', 'on the 1st of January, April, July and October at 09:00'],
  ['0 9 24 dec *', 'on the 24th of December at 09:00'],
  ['0 9,17 * * MON-FRI', 'every weekday at 09:00, 17:00'],
  ['0 9 * 6-8 7', 'every Sunday in June, July and August at 09:00'],
  ['*/5 * * * *', 'every 5 minutes'],
  ['0 */2 * * 0,6', 'every 2 hours on weekends'],
  ['*/30 9-17 * * 1-5', 'every 30 minutes from 09:00 to 17:30 on weekdays'],
  ['*/7 * * * *', undefined],
  ['0 9 13 * 5', undefined],
  ['0 9 * * 1#1', 'on the 1st Monday of every month at 09:00'],
  ['0 9 * 3,9 fri#L', 'on the last Friday of March and September at 09:00'],
  ['0 9 1W * *', undefined],
])('the cron rule %s reads as "%s"', (rule, words) => {
  expect(cronWords(rule)).toBe(words);
});

test.each(monthDays.map(({ name, cron }) => [name, cron]))('every month has its %s', (_, cron) => {
  let at = Date.UTC(2026, 0, 1);
  const months = Array.from({ length: 12 }, () => {
    at = nextCronTime(`0 9 ${cron}`, 'UTC', at) ?? 0;
    return new Date(at).getUTCMonth();
  });
  expect(months).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11]);
});
