import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { DataFolderWatcher, type WatcherOptions } from './data-folder-watcher.ts';
import type { FolderListener } from './watch-folder.ts';

/** A started watcher whose entry `prompts` has an owner. */
function watching(options: Partial<WatcherOptions>) {
  const [root, clock, log] = [tempFolder(), new ManualClock(), memoryLog()];
  const watcher = new DataFolderWatcher({ root, clock, log, ...options });
  const changes: string[] = [];
  const unregister = watcher.register('prompts', ({ parts }) => changes.push(parts?.join('/') ?? '*'));
  watcher.start();
  onTestFinished(() => watcher.stop());
  return { root, clock, log, watcher, changes, unregister };
}

/** The same, with the test in the place of the operating system and of time. */
function simulated(options: Partial<WatcherOptions> = {}) {
  useFakeTimers();
  const watches: FolderListener[] = [];
  const watch = (_folder: string, _recursive: boolean, listener: FolderListener) => {
    watches.push(listener);
    return { close() {} };
  };
  const notice = (path: string | undefined, thenMs = 300) => {
    watches.at(-1)!.notice(path);
    vi.advanceTimersByTime(thenMs);
  };
  return { ...watching({ recursive: true, watch, ...options }), watches, notice };
}

describe('delivery', () => {
  it('gathers a burst, and does not wait for ever on a file that never rests', () => {
    const { changes, notice } = simulated();
    for (const thenMs of [100, 100, 299]) notice('prompts/standard.md', thenMs);
    expect(changes).toEqual([]);
    vi.advanceTimersByTime(1);
    expect(changes).toEqual(['standard.md']);
    for (let save = 0; save < 100; save++) notice('prompts/standard.md', 100);
    expect(changes).toHaveLength(3);
  });

  it('passes over temporary files, rejected copies and entries without an owner', () => {
    const { changes, notice } = simulated({ platform: 'win32' });
    for (const path of ['prompts/a.md.7.tmp', 'prompts/a.rejected.md', 'prompts/a.rejected', 'logs/a']) notice(path);
    notice('PROMPTS\\Sub\\A.md');
    notice(undefined);
    expect(changes).toEqual(['Sub/A.md', '*']);
  });

  it('swallows the echo of its own writes and deletions only while they stand; taps hear all', () => {
    const { root, watcher, changes, notice } = simulated();
    const tap = vi.fn();
    watcher.tap(tap);
    const file = join(root, 'prompts/a.md');
    writeFileAtomic(file, 'app', watcher);
    notice('prompts/a.md');
    notice('prompts/a.md');
    expect([changes, tap.mock.calls.length]).toEqual([[], 2]);

    writeFileSync(file, 'you');
    notice('prompts/a.md');
    rmSync(file);
    watcher.wrote(file);
    notice('prompts/a.md');
    expect(changes).toEqual(['a.md']);
  });

  it('logs a failing owner, and delivers nothing to one that has left', () => {
    const { watcher, log, changes, notice, unregister } = simulated();
    notice('prompts/a.md', 0);
    unregister();
    watcher.register('prompts', () => {
      throw new Error('broken');
    });
    notice('prompts/b.md');
    expect([changes, log.problems()]).toEqual([[], ['data folder change not applied']]);
  });

  it('comes back a minute after an error and has every owner look again', () => {
    const { watcher, watches, clock, log, changes } = simulated();
    watches[0]!.error(new Error('overflow'));
    watcher.ensure();
    expect([watches.length, log.problems()]).toEqual([1, ['data folder watcher stopped']]);
    clock.advance(60_000);
    watcher.ensure();
    watches[0]!.error(new Error('late word of the closed watch'));
    vi.advanceTimersByTime(300);
    expect([watches.length, changes, log.problems().length]).toEqual([2, ['*'], 1]);
  });

  it.each([
    ['..', 'Not an entry of the data folder: ..'],
    ['a/b', 'Not an entry of the data folder: a/b'],
    ['Logs', 'An app-managed entry is never watched: Logs'],
    ['Prompts', 'The data folder entry Prompts already has an owner.'],
  ])('refuses an owner for %s', (entry, message) => {
    expect(() => simulated({ platform: 'win32' }).watcher.register(entry, () => {})).toThrow(message);
  });
});

it('follows the real file system through new folders, saves by rename and a replaced folder', async () => {
  const { root, changes, log } = watching({ debounceMs: 5 });
  const at = (path: string) => join(root, 'prompts', path);
  const hears = async (change: string, edit: () => void) => {
    changes.length = 0;
    edit();
    await expect.poll(() => changes, { timeout: 20_000 }).toContain(change);
  };
  await hears('', () => mkdirSync(at('')));
  await hears('a/b/c.md', () => writeFileAtomic(at('a/b/c.md'), 'made with its folders'));
  await hears('a/b/c.md', () => writeFileAtomic(at('a/b/c.md'), 'saved by rename'));
  await hears('a/b/c.md', () => writeFileSync(at('a/b/c.md'), 'then in place'));
  await hears('d/b/c.md', () => renameSync(at('a'), at('d')));
  await hears('d/b/c.md', () => rmSync(at('d/b/c.md')));
  await hears('', () => {
    rmSync(at(''), { recursive: true });
    mkdirSync(at('e'), { recursive: true });
  });
  await hears('e/f.md', () => writeFileSync(at('e/f.md'), 'in the new folder'));
  expect(log.problems()).toEqual([]);
});
