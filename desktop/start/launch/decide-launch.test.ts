import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { countedMs, decideLaunch, quitHoldMs, type RunState } from './decide-launch.ts';
import { readLaunchWords, strangeWord } from './launch-words.ts';
import { takeLaunch } from './take-launch.ts';

const now = 1_000 * hourMs;
const bootAt = now - 2 * countedMs;
const running = (at: number, ends?: number[]): RunState => ({ state: 'running', at, ends });
const quit = (by: RunState['by'], ago: number): RunState => ({ state: 'quit', by, at: now - ago });
const capped = (ago: number): RunState => ({ state: 'quit', by: 'launcher', at: now - ago, capped: now - ago });
const [recent, old] = [now - minuteMs, now - countedMs];

test.each<[string, RunState | undefined, string, string?]>([
  ['the first launch ever', undefined, 'start'],
  ['an unexpected end', running(bootAt), 'unexpected', 'restarted'],
  ['one after others that are long past', running(recent, [old, old]), 'unexpected', 'restarted'],
  ['the last one that counts', running(recent, [recent, recent]), 'stays: capped', 'capped'],
  ['a power cut', running(bootAt - 1), 'resume'],
  ['a recent cap', capped(countedMs - 1), 'stays: capped'],
  ['an old cap', capped(countedMs), 'signin'],
  ['an update that still installs', quit('update', 9 * minuteMs), 'stays: updating'],
  ['an update', quit('update', 10 * minuteMs), 'resume'],
  ['a shutdown', quit('system', minuteMs), 'resume'],
  ['a quit of this session', quit('person', minuteMs), 'stays: quit'],
  ['a quit before the PC started', quit('person', 2 * countedMs + 1), 'signin'],
])('after %s the system’s entry starts the app or not', (_, before, expected, notice) => {
  const decision = decideLaunch(before, { source: 'task', now, bootAt, pid: 1 });
  expect([decision.start ? decision.reason : `stays: ${decision.reason}`, decision.notice]).toEqual([expected, notice]);
  expect(decision.write?.state).toBe(decision.start ? 'running' : decision.notice && 'quit');
});

test('a quit holds for so long at most, and a person is never held up', () => {
  const early = { now, bootAt: 0, pid: 1 };
  expect(decideLaunch(quit('person', quitHoldMs), { ...early, source: 'task' }).reason).toBe('signin');
  const decision = decideLaunch(running(recent, [recent, now + 1]), { ...early, source: 'person' });
  expect(decision).toMatchObject({ start: true, write: { state: 'running', at: now, ends: [recent, now] } });
  expect(decideLaunch(capped(1), { ...early, source: 'person' }).write).not.toHaveProperty('capped');
});

test('a start for a company that there cannot be is refused, and opens no other one', () => {
  const strange = ['--compny=acme', '--company=Acme_1', '--company=', '--data='];
  expect(strange.map((word) => strangeWord(['--background', word]))).toEqual(strange);
  expect(strangeWord(['--background', '--company=acme', '--data=/acme'])).toBeUndefined();
});

test('a run that cannot be written down begins all the same', () => {
  const dataDir = tempFolder();
  mkdirSync(join(dataDir, 'run-state.json', 'in the way'), { recursive: true });
  expect(takeLaunch(dataDir, readLaunchWords([]))).toMatchObject({ start: true });
});
