import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ScheduleRun } from '../../../common/records/schedule.ts';
import { isoInZone } from '../../../common/schedules/schedule-for-agents.ts';
import type { ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { dayMs as day, hourMs as hour, minuteMs as minute } from '../../../common/time/durations.ts';
import { testScheduler } from '../../../tests/support/test-scheduler.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { ScheduleStore } from './schedule-store.ts';

/** Time passes with the PC awake or asleep, or somebody sets the clock. */
type Step = { awake: number } | { asleep: number } | { setBy: number };

/** A run is its planned local time, with how late it was handled or why it was not. */
type Case = [name: string, spec: ScheduleSpec, from: string, steps: Step[], runs: string[], next?: string];

const berlin = 'Europe/Berlin';
const newYork = 'America/New_York';
const monday = '2026-03-02T08:00+01:00';
const nine = Date.parse(monday) + hour;
const daily = { times: ['09:00'] };
const threeDaysAsleep = [{ asleep: 3 * day + 2 * hour }, { awake: hour }];

// biome-ignore format: one case to a line or two
const cases: Case[] = [
  ['once', { at: nine }, monday, [{ awake: 2 * day }], ['03-02T09:00+01']],
  ['once, beyond a timer’s reach', { at: nine + 60 * day }, monday, [{ asleep: 59 * day }, { awake: 2 * day }], ['05-01T10:00+02']],
  ['an interval, twice', { everyMs: hour, maxRuns: 2 }, monday, [{ awake: day }], ['03-02T09:00+01', '03-02T10:00+01']],
  ['an interval in a window over midnight', { everyMs: 4 * hour, window: { from: '20:00', to: '04:00' } }, monday,
    [{ awake: day }], ['03-02T20:00+01', '03-03T00:00+01'], '03-03T20:00+01'],
  ['clock times on weekdays but one date', { times: ['18:00', '09:00'], days: [1, 5], except: ['2026-03-06'] }, monday,
    [{ awake: 6 * day }], ['03-02T09:00+01', '03-02T18:00+01'], '03-09T09:00+01'],
  ['cron from a start to an end', { cron: '0 9 * * *', at: nine + day, until: nine + 2 * day }, monday,
    [{ awake: 9 * day }], ['03-03T09:00+01', '03-04T09:00+01']],

  ['a clock time that spring skips', { times: ['02:30'] }, '2026-03-28T00:00Z',
    [{ awake: 2 * day }], ['03-28T02:30+01', '03-29T03:30+02'], '03-30T02:30+02'],
  ['a clock time that autumn repeats', { times: ['02:30'] }, '2026-10-24T00:00Z',
    [{ awake: 2 * day }], ['10-24T02:30+02', '10-25T02:30+01'], '10-26T02:30+01'],
  ['New York, a clock time that spring skips', { times: ['02:30'], tz: newYork }, '2026-03-07T00:00Z',
    [{ awake: 2 * day }], ['03-07T02:30-05', '03-08T03:30-04'], '03-09T02:30-04'],
  ['New York, a clock time that autumn repeats', { times: ['01:30'], tz: newYork }, '2026-10-31T00:00Z',
    [{ awake: 2 * day }], ['10-31T01:30-04', '11-01T01:30-04'], '11-02T01:30-05'],
  ['cron in spring', { cron: '30 2 * * *' }, '2026-03-28T00:00Z',
    [{ awake: 2 * day }], ['03-28T02:30+01', '03-29T03:00+02'], '03-30T02:30+02'],
  ['New York, cron in autumn', { cron: '30 1 * * *', tz: newYork }, '2026-10-31T00:00Z',
    [{ awake: 2 * day }], ['10-31T01:30-04', '11-01T01:30-04'], '11-02T01:30-05'],
  ['an interval keeps its length in autumn', { everyMs: hour }, '2026-10-24T23:00Z',
    [{ awake: 2 * hour }], ['10-25T02:00+02', '10-25T02:00+01'], '10-25T03:00+01'],

  ['slept three days', daily, monday, threeDaysAsleep,
    ['03-02T09:00+01, 73 h late', '03-03T09:00+01: Only one missed run is replayed'], '03-06T09:00+01'],
  ['slept three days, all', { ...daily, catchUp: 'all' }, monday, threeDaysAsleep,
    ['03-02T09:00+01, 73 h late', '03-03T09:00+01, 49 h late', '03-04T09:00+01, 25 h late', '03-05T09:00+01, 1 h late'],
    '03-06T09:00+01'],
  ['slept three days, all of two', { ...daily, catchUp: 'all', maxRuns: 2 }, monday, threeDaysAsleep,
    ['03-02T09:00+01, 73 h late', '03-03T09:00+01, 49 h late']],
  ['slept three days, skip', { ...daily, catchUp: 'skip' }, monday, threeDaysAsleep,
    ['03-02T09:00+01: Too late to catch up'], '03-06T09:00+01'],
  ['slept three days, once', { at: nine }, monday, threeDaysAsleep, ['03-02T09:00+01, 73 h late']],
  ['slept within the grace, skip', { everyMs: minute, catchUp: 'skip' }, monday, [{ asleep: 2.5 * minute }],
    ['03-02T08:01+01, 0.025 h late', '03-02T08:02+01: Missed runs are not replayed'], '03-02T08:03+01'],
  ['slept, but woke before the time', { at: nine }, monday, [{ asleep: 50 * minute }, { awake: 10 * minute }],
    ['03-02T09:00+01']],

  ['the clock set back after a run', daily, monday, [{ awake: 2 * hour }, { setBy: -5 * hour }, { awake: 29 * hour }],
    ['03-02T09:00+01', '03-03T09:00+01'], '03-04T09:00+01'],
  ['the clock set back before a run', { at: nine }, monday, [{ setBy: -day }, { awake: 2 * day }], ['03-02T09:00+01']],
  ['the clock days ahead for an hour', daily, monday,
    [{ setBy: 3 * day - minute }, { awake: hour + minute }, { setBy: minute - 3 * day }, { awake: 3 * day }],
    ['03-02T09:00+01, 71 h late', '03-03T09:00+01: Only one missed run is replayed', '03-05T09:00+01: Came too early, by a wrong clock',
      '03-03T09:00+01', '03-04T09:00+01', '03-05T09:00+01'], '03-06T09:00+01'],
  ['the clock days ahead of a single time', { at: nine + day }, monday,
    [{ asleep: 3 * day }, { awake: hour }, { asleep: -3 * day }, { awake: 3 * day }],
    ['03-03T09:00+01: Came too early, by a wrong clock', '03-03T09:00+01']],
  ['the clock ahead of an interval', { everyMs: hour }, monday,
    [{ setBy: day - minute }, { awake: hour + minute }, { setBy: minute - day }, { awake: hour }],
    ['03-02T09:00+01, 23 h late', '03-02T10:00+01: Only one missed run is replayed',
      '03-03T09:00+01: Came too early, by a wrong clock', '03-02T10:00+01'],
    '03-02T11:00+01'],
  ['the clock a year behind for some hours, all', { ...daily, catchUp: 'all' }, monday,
    [{ awake: 2 * hour }, { setBy: -365 * day }, { awake: 5 * hour }, { setBy: 365 * day }, { awake: hour }],
    ['03-02T09:00+01'], '03-03T09:00+01'],
  ['the clock a day behind over a planned time', { at: nine }, monday,
    [{ setBy: -day }, { awake: 2 * hour }, { setBy: day - minute }, { awake: hour }], ['03-02T09:00+01, 1 h late']],
  ['the clock nine years ahead for some minutes', { at: nine + day }, monday,
    [{ setBy: 9 * 365 * day }, { awake: 9 * minute }, { setBy: -9 * 365 * day }, { awake: 2 * day }], ['03-03T09:00+01']],
  ['the clock nine years ahead for two days', { ...daily, catchUp: 'skip' }, monday,
    [{ setBy: 9 * 365 * day }, { awake: 2 * day }, { setBy: -9 * 365 * day }, { awake: 2 * hour }],
    ['03-02T09:00+01: Too late to catch up', '02-28T09:00+01: Came too early, by a wrong clock',
      '03-01T09:00+01: Came too early, by a wrong clock', '03-04T09:00+01'], '03-05T09:00+01'],
  ['slept nine years', { at: nine + day }, monday, [{ setBy: 9 * 365 * day - 11 * minute }, { awake: hour }], ['03-03T09:00+01, 78815 h late']],
  ['the clock set forward, or a sleep nobody tells of', { at: nine }, monday,
    [{ setBy: 3 * hour - minute }, { awake: minute }], ['03-02T09:00+01, 2 h late']],
];

test.each(cases)('%s', async (...[, spec, from, steps, runs, next]) => {
  const { scheduler, clock, timers, host, log, remind, woken } = await testScheduler({}, Date.parse(from));
  const { id } = remind({ tz: berlin, ...spec });
  for (const step of steps) {
    if ('awake' in step) await timers.pass(step.awake);
    else clock.advance('asleep' in step ? step.asleep : step.setBy);
    if ('asleep' in step) host.emitPower('resume');
    await timers.pass(0);
  }

  const local = (at: number) => isoInZone(at, spec.tz ?? berlin).slice(5, -3);
  const told = ({ plannedAt, handledAt, reason }: ScheduleRun) => {
    if (reason) return `${local(plannedAt)}: ${reason}`;
    return local(plannedAt) + (handledAt === plannedAt ? '' : `, ${(handledAt - plannedAt) / hour} h late`);
  };
  const { recentRuns = [], nextAt, active } = scheduler.get(id)!;
  expect(recentRuns.toReversed().map(told)).toEqual(runs);
  expect([nextAt && local(nextAt), active]).toEqual([next, next !== undefined]);
  // Times replayed together wake the agent once.
  const rung = recentRuns.filter(({ status }) => status !== 'missed');
  const rings = new Map(rung.map(({ handledAt, status }) => [`${handledAt} ${status}`, handledAt]));
  expect(woken.map(({ claimedAt }) => claimedAt)).toEqual([...rings.values()].reverse());
  expect(log.problems()).toEqual([]);
});

test('on the real clock and timers, by seconds', async () => {
  const { scheduler, wakes, clock, paths, db } = await testServices();
  vi.spyOn(clock, 'now').mockImplementation(Date.now);
  const wokenAt = new Map<string, number>();
  scheduler.onDueWakes((agentIds) => {
    for (const agentId of agentIds) if (wakes.claim(agentId).length > 0) wokenAt.set(agentId, Date.now());
  });
  scheduler.start();
  onTestFinished(() => scheduler.stop());

  const at = Date.now() + 1200;
  const remind = (ownerId: string, spec: ScheduleSpec) =>
    scheduler.create({ ownerId, kind: 'reminder', title: '', spec });
  remind('once', { at });
  const ticking = remind('ticking', { at });
  // Past the scheduler, which takes no interval under a minute.
  new ScheduleStore(db).save({ ...ticking, spec: { at, everyMs: 1000, maxRuns: 2 } });
  wakes.wake({ wokenBy: ownersWords, agentId: 'retrying', reason: 'retry', dueAt: at + 300 });

  const state = () => [wokenAt.size, scheduler.get(ticking.id)?.active];
  await expect.poll(state, { timeout: 20_000 }).toEqual([3, false]);
  expect(wokenAt.get('once')).toBeGreaterThanOrEqual(at);
  expect(wokenAt.get('retrying')).toBeGreaterThanOrEqual(at + 300);
  expect(wakes.list('ticking')).toHaveLength(2);
  const nextDue = () => readFileSync(join(paths.data, 'next-due.json'), 'utf8');
  await expect.poll(nextDue, { timeout: 20_000 }).toBe('{"at":null}\n');
});
