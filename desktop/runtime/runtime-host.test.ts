import { expect, test } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import type { RuntimeStatus } from '../../common/desktop/desktop-api.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { FakeRuntimeChild } from '../platform/fake/fake-runtime-child.ts';
import { RuntimeHost } from './runtime-host.ts';
import { RuntimeLink } from './runtime-link.ts';

function setUp() {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const runtimes: FakeRuntimeChild[] = [];
  const lines: string[] = [];
  const statuses: RuntimeStatus[] = [];
  const answer = deferred<unknown>();
  const link = new RuntimeLink({ timers });
  link.onChange((status) => statuses.push(status));
  const host = new RuntimeHost({
    startRuntime() {
      const runtime = new FakeRuntimeChild();
      runtimes.push(runtime);
      return runtime;
    },
    module: 'runtime.js',
    env: {},
    launchToken: 'otl_launch-token',
    app: { version: '1', packaged: false, dataDir: '/data', executable: '/app' },
    operations: {
      handle: ({ op }) => (op === 'storage.ready' ? answer.promise : Promise.resolve(op)),
      offers: () => [],
    },
    onStatus: link.handleStatus,
    log: { line: (text) => lines.push(text), append: () => {} },
    clock,
    timers,
  });
  link.bind(host);
  link.start();
  const newest = () => runtimes.at(-1) as FakeRuntimeChild;
  return { host, link, clock, timers, runtimes, newest, lines, statuses, answer };
}

test('a runtime that keeps crashing is started ever more rarely, and soon after it ran for a minute', async () => {
  const { newest, timers, statuses } = setUp();
  const delays = [];
  for (const ranMs of [5_000, 5_000, 5_000, 5_000, 5_000, 5_000, 60_000]) {
    newest().ready();
    await timers.pass(ranMs);
    newest().end(1);
    const last = statuses.at(-1);
    delays.push(last?.state === 'restarting' && last.inMs);
    await timers.pass(30_000);
  }
  expect(delays).toEqual([1_000, 2_000, 4_000, 8_000, 16_000, 30_000, 1_000]);
});

test('a slow start gets more time after each miss, and most when it upgrades or restores a company', async () => {
  const { newest, timers } = setUp();
  const missAt = async (limitMs: number) => {
    const runtime = newest();
    await timers.pass(limitMs - 1);
    expect(runtime.killed).toBe(false);
    await timers.pass(1);
    expect(runtime.killed).toBe(true);
    await timers.pass(1_000);
  };
  for (const limitMs of [90_000, 180_000, 270_000, 270_000]) await missAt(limitMs);
  newest().say({ type: 'host', id: 1, op: 'runtime.booting', args: {} });
  await missAt(20 * 60_000);
  newest().ready();
  newest().end(1);
  await timers.pass(2_000);
  await missAt(90_000);
});

test('a start that waits for a person has all the time it needs, then as much as any other', async () => {
  const { newest, timers, statuses, answer } = setUp();
  const runtime = newest();
  const say = (id: number, op: string, args = {}) => runtime.say({ type: 'host', id, op, args });
  say(1, 'runtime.waiting', { waits: true, holder: 7 });
  await timers.pass(3_600_000);
  say(2, 'runtime.waiting', { waits: false });
  await timers.pass(89_000);
  say(3, 'storage.ready');
  await timers.pass(3_600_000);
  answer.resolve(undefined);
  await timers.pass(89_000);
  expect(runtime.killed).toBe(false);
  const state = 'starting';
  const company = { state, waitsFor: 'company', holder: 7 };
  expect(statuses).toEqual([{ state }, company, { state }, { state, waitsFor: 'keyring' }, { state }]);
  await timers.pass(1_000);
  expect(runtime.killed).toBe(true);
});

test('what is sent to a starting runtime waits, and only what lasts reaches the next one', async () => {
  const { link, host, newest, timers } = setUp();
  link.power('battery');
  link.power('suspend');
  const port = host.connect('desktop');
  let closed = false;
  port?.onClose(() => (closed = true));
  expect(newest().types()).toEqual(['init']);
  newest().end(1);
  expect(closed).toBe(true);
  link.power('ac');
  const waiting = link.desktopPort();
  await timers.pass(1_000);
  newest().ready();
  expect(newest().heard.slice(1)).toEqual([
    { type: 'power', event: 'ac' },
    { type: 'connect', client: 'main' },
    { type: 'connect', client: 'desktop' },
  ]);
  (await waiting)?.post('hello');
  const heard: unknown[] = [];
  newest().ports[1]?.onMessage((message) => heard.push(message));
  expect(heard).toEqual(['hello']);
});

test('the app comes back to a runtime that goes on but has dropped all its clients', async () => {
  const { link, newest, timers, statuses, runtimes } = setUp();
  newest().ready();
  void link.rpc.subscribe('system');
  newest().ports[0]?.close();
  expect(link.rpc.connected).toBe(false);
  await timers.pass(1_000);
  expect(link.rpc.connected).toBe(true);
  const heard: unknown[] = [];
  newest().ports[1]?.onMessage((message) => heard.push(message));
  expect(heard).toMatchObject([{ method: 'events.subscribe', params: { topics: ['system'] } }]);
  // Whoever loads something at a start loads it anew.
  const ups = () => statuses.filter(({ state }) => state === 'up').length;
  expect(ups()).toBe(2);

  // One that ends drops them too, and takes its time.
  void link.stop();
  newest().ports[1]?.close();
  await timers.pass(1_000);
  expect([ups(), runtimes.length]).toEqual([2, 1]);
});

test('nothing is taken from a runtime that does not prove itself, nor from a former one', async () => {
  const { newest, timers, link, lines } = setUp();
  const former = newest();
  former.ready('guessed');
  expect([former.killed, link.isUp]).toEqual([true, false]);
  expect(lines).toContain('runtime handshake failed (token or protocol mismatch)');
  await timers.pass(1_000);
  former.ready();
  former.say({ type: 'host', id: 1, op: 'decrypt', args: {} });
  former.end(1);
  await timers.pass(0);
  expect([link.status.state, newest().types()]).toEqual(['starting', ['init']]);
});

test('a stop ends a runtime that hangs, and cancels the restart that it asked for', async () => {
  const { host, link, newest, timers, runtimes } = setUp();
  newest().ready();
  const restarted = host.restart();
  const stopped = link.stop();
  newest().say({ type: 'host', id: 1, op: 'runtime.restart', args: {} });
  await timers.pass(8_000);
  await Promise.all([restarted, stopped]);
  await timers.pass(60_000);
  expect([runtimes.length, newest().killed, link.status.state]).toEqual([1, true, 'stopped']);
  link.start();
  expect(runtimes.length).toBe(2);
});
