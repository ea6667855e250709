import { expect, test, vi } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import { relieveRam } from './build-ram-gate.ts';
import { type GatedTurn, RamGate, type RamGateOptions } from './ram-gate.ts';
import type { RamReading } from './ram-reading.ts';
import { longWaitText, type RamWaitReport } from './ram-report.ts';

const plenty = 64_000 * mebibyte;

function gateOn(memory: Partial<RamReading>, options: Partial<RamGateOptions> = {}) {
  useFakeTimers();
  const gate = new RamGate({
    enabled: () => true,
    waitingForSplit: (splitId) => splitId === 'awaited',
    read: () => ({ free: plenty, pressured: false, ...memory }),
    headroom: 2000 * mebibyte,
    now: () => performance.now(),
    schedule(recheck, ms) {
      const timer = setTimeout(recheck, ms);
      return () => clearTimeout(timer);
    },
    longWait() {},
    apps: () => undefined,
    ...options,
  });
  const releases = new Map<string, (() => void) | undefined>();
  const reports: RamWaitReport[] = [];
  const ask = (runId: string, turn?: Partial<GatedTurn>) =>
    void gate
      .acquire({ runId, signal: new AbortController().signal, ...turn }, (report) => reports.push(report))
      .then((release) => releases.set(runId, release));
  const admittedAfter = async (ms = 0) => {
    await vi.advanceTimersByTimeAsync(ms);
    return [...releases].flatMap(([runId, release]) => (release ? runId : [])).join('');
  };
  return { gate, ask, admittedAfter, releases, reports };
}

test.each([
  ['switched off', { free: 0 }, false, 'abc', undefined],
  ['no RAM', { free: 0 }, true, 'a', 'ram'],
  ['RAM but for two reservations', { free: 2699 * mebibyte }, true, 'ab', 'ram'],
  ['commit but for one reservation', { commit: 2419 * mebibyte, commitLimit: 20_000 * mebibyte }, true, 'a', 'commit'],
  ['pressure', { pressured: true }, true, 'a', 'pressure'],
])('%s', async (_, memory, enabled, admitted, short) => {
  const { gate, ask, admittedAfter, reports } = gateOn(memory, { enabled: () => enabled });
  for (const runId of 'abc') ask(runId);
  expect([await admittedAfter(), reports[0]?.short, gate.state()?.short]).toEqual([admitted, short, short]);
});

test('turns go in order as places and memory come free, and an aborted one leaves the queue', async () => {
  const memory = { free: 0 };
  const { gate, ask, admittedAfter, releases } = gateOn(memory);
  const abort = new AbortController();
  for (const runId of 'abcde') ask(runId, runId === 'b' ? { signal: abort.signal } : {});
  abort.abort();
  expect([await admittedAfter(), releases.has('b')]).toEqual(['a', true]);

  releases.get('a')?.();
  releases.get('a')?.();
  expect(await admittedAfter(6000)).toBe('ac');
  memory.free = 2100 * mebibyte;
  expect(await admittedAfter(3000)).toBe('acd');
  expect(await admittedAfter(6000)).toBe('acde');
  expect([gate.state(), vi.getTimerCount()]).toEqual([undefined, 0]);
});

test('one part at a time passes the queue for a parent that waits for it', async () => {
  const { ask, admittedAfter } = gateOn({ free: 0 });
  ask('p');
  ask('a');
  ask('x', { split: { splitId: 'not awaited', parentRunId: 'p' } });
  for (const runId of '12') ask(runId, { split: { splitId: 'awaited', parentRunId: 'p' } });
  expect(await admittedAfter()).toBe('p1');
});

test('a long wait brings a relief each minute, a report every five and one warning', async () => {
  const [relieve, longWait] = [vi.fn(async () => '2 hidden browser pages'), vi.fn()];
  const apps = () => ['Editor', 'Game', 'Third'].map((name) => ({ name, bytes: 1536 * mebibyte }));
  const { ask, admittedAfter, reports } = gateOn({ free: 512 * mebibyte }, { relieve, longWait, apps });
  ask('a');
  ask('b');
  await admittedAfter(10.5 * 60_000);

  expect([relieve.mock.calls.length, longWait.mock.calls.length, reports.length]).toEqual([11, 1, 3]);
  expect(longWaitText(reports[2]!)).toBe(
    'Waiting 10 min for free memory – this PC is full (0.5 GB free). Tamsel closed 2 hidden browser pages. ' +
      'It starts by itself. Closing Editor (1.5 GB) or Game (1.5 GB) would help.',
  );
});

test('a relief names what it closed, whichever engine fails', async () => {
  const all = () => [{ releaseIdle: () => JSON.parse('{') }, {}, { releaseIdle: async () => 2 }] as Engine[];
  const services = await testServices({ engines: { all } });
  services.host.hiddenTabs = 1;
  expect(await relieveRam(services)).toBe('2 idle engine processes, 1 hidden browser page');
});
