import { expect, test, vi } from 'vitest';
import { seededRandom } from '../../../../common/pointer/seeded-random.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { PeerHandler } from '../../../devices/link/peer-method-roles.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { LiveWorkMirror } from './live-work-mirror.ts';
import { stopOnPc } from './stop-across-pcs.ts';

/** Two PCs of one person. What goes between them may get lost. */
async function twoPcs() {
  const wire = { up: true, lose: () => false, calls: [] as string[] };
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const handlers: Record<string, Record<string, PeerHandler>> = { Home: {}, Laptop: {} };
  const start = async (name: string, other: string) => {
    const services: Services = await testServices({
      devices: {
        register: (method: string, handler: PeerHandler) => void (handlers[name]![method] = handler),
        isOnline: () => wire.up,
        async call(_: string, method: string, params: unknown) {
          if (!wire.up || wire.lose()) throw new Error('The link dropped.');
          wire.calls.push(`${name} ${method} ${Object.keys(params as object).join()}`);
          const sent = JSON.parse(JSON.stringify(params));
          const answer = await handlers[other]?.[method]?.(sent, name, new AbortController().signal);
          if (wire.lose()) throw new Error('The answer got lost.');
          return JSON.parse(JSON.stringify(answer));
        },
      },
    });
    services.clock = clock;
    services.pcs.store.upsert(testDevice(other));
    return { services, activity: agentActivityOf(services.bus), mirror: new LiveWorkMirror(services, timers) };
  };
  const [home, laptop] = [await start('Home', 'Laptop'), await start('Laptop', 'Home')];
  const link = async (up: boolean) => {
    wire.up = up;
    for (const [{ mirror }, other] of [
      [home, 'Laptop'],
      [laptop, 'Home'],
    ] as const)
      up ? mirror.linkUp(other) : mirror.linkDown(other);
    await timers.pass(0);
  };
  await link(true);
  return { home, laptop, wire, timers, link };
}

const run = (runId: string, more: Partial<LiveActivity> = {}): LiveActivity => {
  return { runId, agentId: 'mara', startedAt: 1, note: 'Working', chats: ['launch'], ...more };
};

test('work shows on the person’s other PC with its PC, ends there at once, and after 15 s of silence', async () => {
  const { home, laptop, wire, timers, link } = await twoPcs();
  laptop.activity.set(run('r1', { taskId: 't1', waitsOn: 't2', temperature: 0.5 }));
  await timers.pass(500);
  const shown = { ...run('r1', { taskId: 't1', waitsOn: 't2', temperature: 0.5 }), deviceId: 'Laptop' };
  expect(home.activity.elsewhere()).toEqual([shown]);
  expect(home.activity.of('launch')).toEqual([shown]);

  // It has lines from many chats.
  const heard = Object.fromEntries(Array.from({ length: 300 }, (_, n) => [`1.1.${n}`, 1_800_000_000_000]));
  laptop.activity.set(run('r1', { heard }));
  laptop.activity.announce();
  await timers.pass(500);
  expect(Object.keys(home.activity.elsewhere()[0]?.heard ?? {})).toContain('1.1.299');

  // Its clock is set back, which holds nothing up.
  const { clock } = laptop.services;
  laptop.services.clock = { now: () => clock.now() - 7_200_000 };
  laptop.activity.set(run('r2'));
  await timers.pass(500);
  laptop.activity.drop('r1');
  await timers.pass(0);
  expect(home.activity.elsewhere().map(({ runId }) => runId)).toEqual(['r2']);

  wire.lose = () => true;
  await timers.pass(14_000);
  expect(home.activity.elsewhere()).toHaveLength(1);
  await timers.pass(6000);
  expect(home.activity.elsewhere()).toEqual([]);
  wire.lose = () => false;
  await timers.pass(5000);
  expect(home.activity.elsewhere()).toHaveLength(1);
  await link(false);
  expect(home.activity.elsewhere()).toEqual([]);
});

test('whatever gets lost on the way, both PCs soon show what runs on the other', async () => {
  const { home, laptop, wire, timers, link } = await twoPcs();
  for (let seed = 1; seed <= 40; seed++) {
    const random = seededRandom(seed);
    const pick = (count: number) => Math.floor(random() * count);
    wire.lose = () => random() < 0.3;
    for (let step = 0; step < 30; step++) {
      const { activity } = pick(2) ? home : laptop;
      const runId = `${activity === home.activity ? 'h' : 'l'}${pick(6)}`;
      const kind = pick(12);
      if (kind < 5) activity.set(run(runId, pick(2) ? { step: `step ${step}` } : {}));
      else if (kind < 8) activity.drop(runId);
      else if (kind === 8) await link(!wire.up);
      if (kind < 5) activity.announce();
      await timers.pass([0, 100, 700, 6000][pick(4)]!);
    }
    // The last word of all may be what gets lost.
    if (pick(2)) for (const { runId } of home.activity.snapshot()) home.activity.drop(runId);
    await timers.pass(0);
    wire.lose = () => false;
    if (!wire.up) await link(true);
    await timers.pass(11_000);
    const plain = (entries: LiveActivity[]) =>
      entries.map(({ deviceId: _, ...entry }) => entry).sort((a, b) => (a.runId < b.runId ? -1 : 1));
    expect(plain(home.activity.elsewhere()), `seed ${seed}`).toEqual(plain(laptop.activity.snapshot()));
    expect(plain(laptop.activity.elsewhere()), `seed ${seed}`).toEqual(plain(home.activity.snapshot()));
  }
});

test('a long turn costs a few bytes every five seconds', async () => {
  const { laptop, wire, timers } = await twoPcs();
  laptop.activity.set(run('r1'));
  await timers.pass(1000);
  wire.calls.length = 0;
  await timers.pass(20_000);
  expect(wire.calls).toEqual(Array(4).fill('Laptop sync.live s,h'));
});

test('a Stop reaches the PC that runs the turn, and its parts, from the person’s own PCs alone', async () => {
  const { home, laptop, wire, timers } = await twoPcs();
  const stopped: string[] = [];
  laptop.services.turns.activity = () => laptop.activity.snapshot();
  laptop.services.turns.cancelRun = async (runId) => stopped.push(runId) > 0;
  laptop.activity.set(run('r2'));
  const target = { agentId: 'mara', chatId: 'launch' };
  expect(await stopOnPc(home.services, 'Laptop', 'r1')).toBe(false);
  expect(await stopOnPc(home.services, 'Laptop', 'r1', target)).toBe(true);
  expect(stopped).toEqual(['r2']);

  const split = { id: 'p1', groupId: 'g', idx: 1, of: 2, title: 'Menu', parentRunId: 'r0' };
  laptop.activity.drop('r2');
  laptop.activity.set(run('r3', { split }));
  await timers.pass(500);
  const stopParts = vi.spyOn(laptop.services.splits, 'stop');
  const stop = () => stopChatWork(home.services, 'launch', undefined, 'human');
  expect(await stop()).toBe(true);
  expect([stopped, stopParts.mock.calls]).toEqual([
    ['r2', 'r3'],
    [[{ agentId: 'mara', conversationId: 'launch' }, 'human']],
  ]);
  stopped.length = 0;
  wire.up = false;
  expect([await stop(), stopped]).toEqual([false, []]);
  wire.up = true;

  laptop.services.pcs.store.patch('Home', { personId: 'per_ann00000' });
  for (const [method, params] of [
    ['sync.live', { s: 1, runs: [] }],
    ['sync.live.cancel', { runId: 'r3' }],
  ] as const) {
    await expect((async () => home.services.devices.call('Laptop', method, params))()).rejects.toThrow('own PCs');
  }
  expect(stopped).toEqual([]);
});
