import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { KeepAwake } from './keep-awake.ts';

const turn: LiveActivity = { agentId: 'a', runId: 'run', startedAt: 0 };

/** It is Monday, 09:00, and the PC on its battery. */
async function laptop(day: { workEnd?: string; planAt?: string } = {}) {
  const services = await testServices();
  const { settings, host, bus, clock, log, wakes, agents } = services;
  const agentId = agents.create({ name: 'Ada', createdBy: humanId }).id;
  settings.update({ profile: { timezone: 'UTC' }, day });
  const timers = new ManualTimers(clock);
  const keepAwake = new KeepAwake(services, timers);
  keepAwake.start();
  host.emitPower('battery');
  log.entries.length = 0;
  const told = () => log.entries.splice(0).map(({ message, fields }) => [message, fields?.why, fields?.until]);
  return {
    services,
    agentId,
    keepAwake,
    told,
    pass: (hours: number) => timers.pass(hours * hourMs),
    turns: (count: number) => bus.emit('agent.activity', { active: Array<LiveActivity>(count).fill(turn) }),
    workIn: (hours: number) =>
      wakes.wake({ wokenBy: ownersWords, agentId, reason: 'event', dueAt: clock.now() + hours * hourMs }),
    isAwake: () => host.awakeFor.size === 1,
  };
}

const [keeping, noLonger] = ['keeping this device awake', 'no longer keeping this device awake'];

test('on mains the PC stays awake, on battery while agents work', async () => {
  const { services, keepAwake, pass, turns, isAwake, told } = await laptop();
  const { host, settings } = services;
  expect(isAwake()).toBe(false);
  turns(1);
  await pass(0);
  expect(isAwake()).toBe(true);
  turns(0);
  await pass(0);
  expect([isAwake(), told()]).toEqual([false, []]);
  host.emitPower('ac');
  expect([isAwake(), told()]).toEqual([true, [[keeping, 'mains', undefined]]]);
  settings.update({ preferences: { keepPcAwake: false } });
  expect([isAwake(), told()]).toEqual([false, [[noLonger, 'mains', undefined]]]);
  turns(1);
  await pass(0);
  expect([isAwake(), keepAwake.holding]).toEqual([true, true]);
  keepAwake.stop();
  expect(isAwake()).toBe(false);
});

test('a PC that refuses to stay awake says why, until it does', async () => {
  const { services, keepAwake } = await laptop();
  const { host } = services;
  const refused = vi.spyOn(host, 'keepAwake').mockImplementation(() => {
    throw new Error('No bus.');
  });
  host.emitPower('ac');
  expect(keepAwake.failure).toBe('No bus.');
  refused.mockRestore();
  for (const event of ['resume', 'battery'] as const) {
    host.emitPower(event);
    expect(keepAwake.failure).toBeUndefined();
  }
});

test.each([
  ['the night ends', {}, '2026-03-03T06:00:00.000Z', 35],
  ['ten hours are over', { planAt: '08:00' }, '2026-03-03T06:00:00.000Z', 35],
  ['a night of one day ends', { workEnd: '21:00', planAt: '23:00' }, '2026-03-02T23:00:00.000Z', 36],
])('at night the PC stays awake for waiting work until %s, and so the next', async (_, day, until, nextHours) => {
  const { pass, workIn, isAwake, told } = await laptop(day);
  workIn(11.5);
  await pass(10.9);
  expect(isAwake()).toBe(false);
  await pass(1.2);
  expect([isAwake(), told()]).toEqual([true, [[keeping, 'night', until]]]);
  const endsAfter = (Date.parse(until) - Date.UTC(2026, 2, 2, 9)) / hourMs;
  await pass(endsAfter - 12.1);
  expect([isAwake(), told()]).toEqual([false, [[noLonger, 'night', undefined]]]);
  // The work still waits.
  workIn(0);
  await pass(1);
  expect(isAwake()).toBe(false);
  await pass(nextHours - endsAfter - 1);
  expect(isAwake()).toBe(true);
});

test('a laptop does not stay awake all night for work that the person has stopped, or that is another PC’s', async () => {
  const { services, agentId, pass, workIn, isAwake } = await laptop();
  const { workStop, agents, bus } = services;
  workIn(11.5);
  await pass(12);
  expect(isAwake()).toBe(true);
  const stopped = vi.spyOn(workStop, 'holds').mockReturnValue(true);
  bus.emit('work.state', { stopped: true, at: 1, working: false });
  await pass(0);
  expect(isAwake()).toBe(false);
  stopped.mockRestore();
  bus.emit('work.state', { stopped: false, at: 2, working: false });
  await pass(0);
  expect(isAwake()).toBe(true);
  agents.update(agentId, { deviceId: 'desktop' });
  workIn(12);
  await pass(0);
  expect(isAwake()).toBe(false);
});

test('what the system cannot do is said once', async () => {
  const { services, turns, pass } = await laptop();
  const { host, log } = services;
  host.keepAwake = () => {
    throw new Error('No program.');
  };
  for (const count of [1, 2, 0, 1]) {
    turns(count);
    await pass(0);
  }
  expect(log.entries).toEqual([{ level: 'info', message: 'keepAwake failed', fields: { error: 'No program.' } }]);
});
