import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dayMs, hourMs } from '../../common/time/durations.ts';
import { feedbackRuntime } from './feedback.test-support.ts';
import { UsageCounter } from './usage-counter.ts';

async function counting(platform: NodeJS.Platform = 'darwin') {
  const runtime = await feedbackRuntime();
  const { services, store } = runtime;
  const stateFile = join(services.paths.data, 'usage-count-hour.txt');
  /** Uses the app after a while, and gives what the hour's counter then says. */
  const use = async (afterMs: number, counter = new UsageCounter(services, platform)) => {
    services.clock.advance(afterMs);
    await counter.count();
    const hour = new Date(services.clock.now()).toISOString();
    return store.documents.get(`use/${hour.slice(0, 10)}-mac-${hour.slice(11, 13)}`)?.fields;
  };
  return { ...runtime, stateFile, use };
}

test('one use an hour is counted, and with the first of a day on how many of the last seven it was used', async () => {
  const { use, stateFile, store } = await counting();
  expect(await use(0)).toEqual({ n: 1, dev: 1, d1: 1 });
  expect(await use(hourMs / 2)).toEqual({ n: 1, dev: 1, d1: 1 });
  expect(await use(hourMs)).toEqual({ n: 1 });
  expect(await use(2 * dayMs)).toEqual({ n: 1, dev: 1, d2: 1 });
  expect(await use(dayMs)).toEqual({ n: 1, dev: 1, d3: 1 });
  expect(readFileSync(stateFile, 'utf8')).toBe('2026-03-05T10 2026-03-04 2026-03-02');
  expect(await use(5 * dayMs)).toEqual({ n: 1, dev: 1, d3: 1 });
  expect(await use(8 * dayMs)).toEqual({ n: 1, dev: 1, d1: 1 });
  writeFileSync(stateFile, '2026-03-18T10, 2026-03-17');
  expect(await use(hourMs)).toEqual({ n: 1, dev: 1, d1: 1 });
  expect(store.requests.every(({ status }) => status === 200)).toBe(true);
});

test('an hour that was not taken is not tried again, and does not count as used', async () => {
  const { use, store, services } = await counting();
  const counter = new UsageCounter(services, 'darwin');
  store.broken = 403;
  await use(0, counter);
  store.broken = undefined;
  expect(await use(0, counter)).toBeUndefined();
  expect(await use(hourMs, counter)).toEqual({ n: 1, dev: 1, d1: 1 });
  expect(store.requests).toHaveLength(2);
});

test.each<[string, (runtime: Awaited<ReturnType<typeof counting>>) => void, NodeJS.Platform?]>([
  ['the person switched it off', ({ services }) => services.settings.update({ usage: { count: false } })],
  ['the build has no receiver', ({ receiverFile }) => rmSync(receiverFile)],
  [
    'a developer tries the real store',
    ({ receiverFile, store, services }) => {
      const { endpoint, ...receiver } = store.receiver('A'.repeat(43));
      writeFileSync(receiverFile, JSON.stringify(receiver));
      services.outside.addresses.documentStore = endpoint;
    },
  ],
  ['the system is an unknown one', () => {}, 'freebsd'],
])('nothing is counted when %s', async (_, change, platform) => {
  const runtime = await counting(platform);
  change(runtime);
  await runtime.use(0);
  expect(runtime.store.requests).toEqual([]);
});
