import { expect, test } from 'vitest';
import { isoInZone } from '../../../common/schedules/schedule-for-agents.ts';
import type { ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { testScheduler } from '../../../tests/support/test-scheduler.ts';
import { followZone } from './follow-zone.ts';
import { ScheduleStore } from './schedule-store.ts';

const [berlin, newYork, tokyo] = ['Europe/Berlin', 'America/New_York', 'Asia/Tokyo'];
/** 07:00 in New York. */
const noon = '2026-03-02T12:00+01:00';
const start = Date.parse(noon);

async function berliner() {
  const company = await testScheduler({}, start);
  company.settings.update({ profile: { timezone: berlin } });
  return { ...company, stop: followZone(company.services) };
}

// biome-ignore format: one case to a line
const cases: [name: string, spec: ScheduleSpec, before: string, after: string][] = [
  ['a daily routine', { times: ['09:00'] }, '03-03T09:00+01', '03-02T09:00-05'],
  ['weekly, by cron, from a start on', { cron: '0 9 * * 1', at: start + 240 * hourMs }, '03-16T09:00+01', '03-16T09:00-04'],
  ['every second day', { everyMs: 48 * hourMs, at: start + hourMs }, '03-02T13:00+01', '03-02T13:00-05'],
  ['every two hours', { everyMs: 2 * hourMs, at: start + hourMs }, '03-02T13:00+01', '03-02T07:00-05'],
  ['a single reminder', { at: start + hourMs }, '03-02T13:00+01', '03-02T07:00-05'],
  ['one of another zone', { times: ['09:00'], tz: tokyo }, '03-03T01:00+01', '03-02T19:00-05'],
];

test.each(cases)('%s, after a move to New York', async (...[, spec, before, after]) => {
  const { remind, scheduler, settings } = await berliner();
  const { id } = remind({ tz: berlin, ...spec });
  const next = (zone: string) => isoInZone(scheduler.require(id).nextAt!, zone).slice(5, -3);
  expect(next(berlin)).toBe(before);
  settings.update({ profile: { timezone: newYork } });
  expect(next(newYork)).toBe(after);
  settings.update({ profile: { timezone: berlin } });
  expect([next(berlin), scheduler.require(id).spec]).toEqual([before, { ...spec, tz: spec.tz ?? berlin }]);
});

test('what came today does not come again on a day that the move makes longer, unless it comes more often', async () => {
  const { remind, scheduler, settings, timers } = await berliner();
  const ids = [{ times: ['13:00'] }, { everyMs: 2 * hourMs }].map((spec) => remind({ tz: berlin, ...spec }).id);
  await timers.pass(2.5 * hourMs);
  settings.update({ profile: { timezone: newYork } });
  const next = () => ids.map((id) => isoInZone(scheduler.require(id).nextAt!, newYork).slice(5, -3));
  expect(next()).toEqual(['03-03T13:00-05', '03-02T10:00-05']);
});

test('what has ended, is paused or is owed stays so, and a change while the app was closed counts', async () => {
  const { remind, scheduler, settings, services, clock, stop } = await berliner();
  const ended = remind({ at: start + hourMs, tz: berlin });
  const paused = remind({ times: ['09:00'], tz: berlin });
  scheduler.update(paused.id, { active: false }, 'human');
  const owed = remind({ times: ['13:00'], tz: berlin });
  new ScheduleStore(services.db).deactivate(ended.id);
  stop();
  clock.advance(2 * hourMs);
  settings.update({ profile: { timezone: newYork } });
  expect(scheduler.require(owed.id).spec.tz).toBe(berlin);
  followZone(services);
  expect([ended, paused].map(({ id }) => scheduler.require(id).active)).toEqual([false, false]);
  expect(scheduler.require(owed.id)).toMatchObject({ nextAt: owed.nextAt, spec: { tz: newYork } });
});

test('a to-do that comes again keeps its time of day, one for a day its day, and any other its moment', async () => {
  const { tasks, settings } = await berliner();
  const at = (hours: number) => new Date(start + hours * hourMs).toISOString();
  const add = (hours: number) =>
    tasks.create({
      title: 'Water',
      createdBy: 'human',
      widget: { type: 'timer', label: 'Water', at: at(hours), repeat: 'daily' },
    }).id;
  const single = (hours: number) =>
    tasks.create({ title: 'Call Bo', createdBy: 'human', at: start + hours * hourMs }).id;
  const ids = [add(1), add(20), single(36), single(37)];
  const times = (zone: string) => ids.map((id) => isoInZone(tasks.require(id).at!, zone).slice(5, -3));
  expect(times(berlin)).toEqual(['03-02T13:00+01', '03-03T08:00+01', '03-04T00:00+01', '03-04T01:00+01']);
  settings.update({ profile: { timezone: tokyo } });
  expect(times(tokyo)).toEqual(['03-03T13:00+09', '03-03T08:00+09', '03-04T00:00+09', '03-04T09:00+09']);
});
