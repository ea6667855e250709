import { expect, test } from 'vitest';
import type { Port } from '../../common/desktop/port.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { FakeRuntimeChild } from '../platform/fake/fake-runtime-child.ts';
import { RuntimeHost } from './runtime-host.ts';
import { RuntimeLink } from './runtime-link.ts';

/** A runtime that crashes, hangs and speaks as it likes, under a desktop process that changes its mind. */
async function live(seed: number): Promise<void> {
  const pick = randomNumbers(seed);
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const living = new Set<FakeRuntimeChild>();
  const link = new RuntimeLink({ timers });
  const host = new RuntimeHost({
    startRuntime() {
      if (pick(20) === 0) throw new Error('No process.');
      const runtime = new FakeRuntimeChild();
      living.add(runtime);
      expect(living.size).toBe(1);
      const { onExit, post } = runtime;
      runtime.onExit = (listener) => {
        onExit.call(runtime, (code) => {
          if (living.delete(runtime)) listener(code);
        });
      };
      runtime.post = (message, port) => {
        post.call(runtime, message, port);
        const { type } = message as { type: string };
        if (type === 'shutdown' && pick(3) > 0) timers.set(() => runtime.end(0), pick(10_000));
      };
      return runtime;
    },
    module: 'runtime.js',
    env: {},
    launchToken: 'otl_launch-token',
    app: { version: '1', packaged: false, dataDir: '/data', executable: '/app' },
    operations: { handle: async ({ op }) => op, offers: () => [] },
    onStatus: link.handleStatus,
    log: { line: () => {}, append: () => {} },
    clock,
    timers,
  });
  link.bind(host);
  let isWanted = false;
  const ports: Port[] = [];
  const newest = () => [...living][0];
  const ask = (op: string) => newest()?.say({ type: 'host', id: 1, op, args: {} });
  const acts = [
    () => {
      if (!newest()) isWanted = true;
      host.start();
    },
    () => {
      isWanted = false;
      void host.stop();
    },
    () => {
      isWanted = true;
      void host.restart();
    },
    () => void link.desktopPort().then((port) => port && ports.push(port)),
    () => newest()?.ready(),
    () => newest()?.ready(),
    () => newest()?.ready('another token'),
    () => newest()?.end(1),
    () => ask('runtime.restart'),
    () => ask('runtime.booting'),
    () => link.power('battery'),
  ];
  for (let step = 0; step < 40; step++) {
    acts[pick(acts.length)]?.();
    await timers.pass(pick(2) === 0 ? 0 : pick(40_000));
  }
  for (let minute = 0; minute < 30 && !(isWanted && link.isUp); minute++) {
    await timers.pass(minuteMs);
    newest()?.ready();
  }
  expect([link.status.state, living.size]).toEqual(isWanted ? ['up', 1] : ['stopped', 0]);
}

test('there is never more than one runtime, and in the end one runs exactly when it should', async () => {
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 300); seed++) {
    await live(seed).catch((error) => {
      throw new Error(`seed ${seed}: ${error.message}`);
    });
  }
});
