import { spawn } from 'node:child_process';
import { expect, test } from 'vitest';
import { TreeKiller } from './tree-killer.ts';

/** A system whose process list is given, and which notes each kill instead of doing it. */
function killerOn(platform: NodeJS.Platform, listing: string, stubborn: number[] = []) {
  const kills: string[] = [];
  const killer = new TreeKiller({
    platform,
    spawn(command, args, options) {
      if (command === 'taskkill') kills.push(args.join(' '));
      return spawn('printf', ['%s', listing], options);
    },
    signal(target, signal) {
      if (signal) kills.push(`${signal} ${target}`);
      return signal === 'SIGTERM' || stubborn.includes(target);
    },
  });
  return { killer, kills };
}

const windows = [
  '10 1 50000 cli.exe',
  '11 10 51000 node.exe',
  '12 11 52000 MSEdge.exe',
  '13 12 53000 tab helper.exe',
  '14 11 52000 git.exe',
  // Its parent was an earlier holder of the id 10.
  '15 10 1000 editor.exe',
].join('\r\n');

test.each([
  ['win32', false, windows, ['/PID 10 /T /F']],
  ['win32', true, windows, ['/F /PID 10 /PID 11 /PID 14']],
  ['win32', true, '', ['/F /PID 10']],
  ['darwin', true, '11 10 10 chrome', ['SIGTERM -10']],
  ['linux', true, '11 1 10 node\n12 1 10 chromium-browse\n13 1 13 other', ['SIGTERM 10', 'SIGTERM 11']],
] as const)('killing on %s, sparing browsers: %s', async (platform, spareBrowsers, listing, expected) => {
  const { killer, kills } = killerOn(platform, listing);
  await killer.kill(10, spareBrowsers);
  expect(kills).toEqual(expected);
});

test.each([
  [false, ['/PID 11 /T /F']],
  [true, ['/F /PID 11 /PID 14']],
])('reaping on Windows, sparing browsers: %s', async (spareBrowsers, expected) => {
  const { killer, kills } = killerOn('win32', windows);
  expect(await killer.reap({ pid: 10, startedAt: 50_000, endedAt: 60_000, spareBrowsers })).toBe(1);
  expect(kills).toEqual(expected);
});

test('an id that was seen free is not signalled again', async () => {
  const { killer, kills } = killerOn('linux', '10 1 10 cli\n11 10 10 node', [11]);
  await killer.kill(10, true);
  expect(kills).toEqual(['SIGTERM 10', 'SIGTERM 11', 'SIGKILL 11']);
});
