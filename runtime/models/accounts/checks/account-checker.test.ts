import { expect, test } from 'vitest';
import type { Account } from '../../../../common/records/account.ts';
import type { Run } from '../../../../common/records/run.ts';
import { gate } from '../../../../fakes/model-server/steps.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import { EventBus } from '../../../storage/event-bus.ts';
import { anAccount, aWindow } from '../account.test-support.ts';
import { AccountChecker } from './account-checker.ts';

const codex = (id: string, priority = 0) => anAccount({ id, priority, provider: 'codex', auth: 'cli' });

/** A checker whose checks bring a fresh reading unless `during` fails. */
function checking(accounts: Account[], during = async () => {}) {
  const clock = new ManualClock();
  const [began, timers, bus] = [clock.now(), new ManualTimers(clock), new EventBus(() => {})];
  const checks: string[] = [];
  const get = (id: string) => accounts.find((account) => account.id === id);
  const check = async (id: string, background?: boolean) => {
    checks.push(`${id}${background ? '' : '!'}@${(clock.now() - began) / 1000}`);
    await during();
    return Object.assign(get(id) ?? anAccount(), { limits: { windows: [aWindow('weekly', 10)], readAt: clock.now() } });
  };
  const checker = new AccountChecker({ list: () => accounts, get, check }, { bus, clock, log: memoryLog() }, timers);
  const run = (status: Run['status']) => bus.emit('run.upserted', { id: 'run', status, accountId: 'a' } as Run);
  const pass = async (seconds: number) => {
    await timers.pass(seconds * 1000);
    return checks.splice(0).join(' ');
  };
  return { checker, bus, run, pass };
}

test('the account in use is checked often while agents work, the others rarely, and a key never', async () => {
  const { checker, bus, run, pass } = checking([codex('a'), codex('b', 1), anAccount({ id: 'key' })]);
  let published = 0;
  bus.on('usage.updated', () => published++);
  checker.start();
  expect(await pass(1800)).toBe('a@0 b@0 a@1800 b@1800');
  expect(published).toBe(2);

  run('running');
  expect(await pass(30)).toBe('a@1815 a@1830');
  expect(await pass(270)).toMatch(/^(a@\d+ )+b@2100$/);
  run('done');
  expect(await pass(120)).toMatch(/a@2205$/);
  expect(await pass(1600)).toBe('');
});

test('failures lengthen the interval; a server that is down is asked until it answers', async () => {
  const failing = () => Promise.reject(new Error('no'));
  const plan = checking([codex('a')], failing);
  plan.checker.start();
  plan.run('running');
  expect(await plan.pass(55)).toBe('a@0 a@16 a@33 a@52');

  const local = checking([anAccount({ id: 'a', provider: 'ollama', state: 'unreachable' })]);
  local.checker.start();
  expect(await local.pass(30)).toBe('a@0 a@15 a@30');

  const unseen = checking([anAccount({ id: 'a', state: 'unknown' })]);
  unseen.checker.start();
  expect(await unseen.pass(30)).toBe('a@0');

  const hosted = checking([anAccount({ id: 'a', state: 'error' })]);
  hosted.checker.start();
  expect(await hosted.pass(400)).toBe('a@0 a@120 a@360');

  const resting = checking([anAccount({ id: 'a', state: 'cooling', coolingUntil: new ManualClock().now() + 300_000 })]);
  resting.checker.start();
  expect(await resting.pass(300)).toBe('a@0 a@300');
});

test('who waits gets a check of their own behind the running one, and is let go at a stop', async () => {
  const held = gate();
  const { checker, pass } = checking([codex('a'), codex('b')], () => held.wait);
  checker.checkOnce('a');
  expect(await pass(0)).toBe('a@0');
  checker.checkOnce('a');
  const waiting = [checker.checkNow('a'), checker.checkNow('a')];
  held.open();
  await Promise.all(waiting);
  expect(await pass(0)).toBe('a!@0');

  const late = checker.checkNow('b');
  checker.stop();
  await late;
  expect(await pass(0)).toBe('');
});
