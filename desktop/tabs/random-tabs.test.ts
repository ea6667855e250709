import { expect, test } from 'vitest';
import { type StoredTab, tabSpace } from '../../common/records/side-tabs.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { KeptWebsites } from './kept-websites.ts';
import { PlayedRuntime } from './played-runtime.test-support.ts';

/** The person, their other devices and a runtime that is killed now and then all have their way with the tabs. */
async function live(seed: number): Promise<void> {
  const pick = randomNumbers(seed);
  const timers = new ManualTimers(new ManualClock());
  const runtime = new PlayedRuntime({}, '/workspace');
  const kept = new KeptWebsites({ rpc: runtime.rpc, timers, onChange() {} });
  await kept.start();
  const open = new Set<string>();
  const pause = async () => {
    for (let rounds = pick(4); rounds > 0; rounds--) await new Promise(setImmediate);
  };
  const some = (ids: string[]) => ids[pick(Math.max(1, ids.length))] ?? '';
  const tabs = (): StoredTab[] => runtime.layout.global?.tabs ?? [];

  for (let step = 1; step <= 40; step++) {
    const id = `web-${step}`;
    const url = `https://${step}.example/`;
    const what = pick(6);
    if (what === 0) kept.open({ id, space: 'global', url }, pick(2) === 0);
    if (what === 1 && runtime.connected) runtime.change({ global: tabSpace([...tabs(), { id, url }], undefined) });
    if (what < 2 && (what === 0 || runtime.connected)) open.add(id);
    if (what === 2) {
      const closed = some(kept.list().map((website) => website.id));
      kept.close(closed);
      open.delete(closed);
    }
    if (what === 3 && runtime.connected) {
      const closed = some(tabs().map((tab) => tab.id));
      runtime.change({ global: { tabs: tabs().filter((tab) => tab.id !== closed) } });
      open.delete(closed);
    }
    if (what === 4) kept.move(some(kept.list().map((website) => website.id)), url);
    if (what === 5 && pick(2) === 0) runtime.die();
    else if (what === 5) runtime.diesAnswering = true;
    await pause();
    if (!runtime.connected && pick(3) === 0) {
      runtime.connected = true;
      await kept.start();
    }
  }
  runtime.connected = true;
  runtime.diesAnswering = false;
  await kept.start();
  await timers.pass(10_000);
  expect(runtime.ids().sort(), `seed ${seed}`).toEqual([...open].sort());
  expect(tabs(), `seed ${seed}`).toEqual(kept.list().map(({ id, url }) => ({ id, url })));
}

test('no tab is lost or comes back, whoever opens and closes them, and whatever dies meanwhile', async () => {
  const first = Number(process.env.SEED ?? 1);
  for (let seed = first; seed < first + (process.env.SEED ? 1 : 300); seed++) await live(seed);
});
