import { win32 } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import type { ProgramFiles } from './program-files.ts';
import { ProgramFinder, registryPath } from './program-finder.ts';

/** A Windows PC with these files; a later one is newer. */
function windowsWith(disk: Record<string, string>) {
  const clock = new ManualClock();
  const files: ProgramFiles = {
    changedAt: async (path) => (path in disk ? Object.keys(disk).indexOf(path) : undefined),
    isExecutable: async () => false,
    head: async (path) => disk[path] ?? '',
    folders: async (path) => [
      ...new Set(Object.keys(disk).flatMap((file) => /^(\w+)\\/.exec(win32.relative(path, file))?.[1] ?? [])),
    ],
  };
  const env = { Path: 'C:\\node;relative', APPDATA: 'C:\\roam', LOCALAPPDATA: 'C:\\local' };
  const machine = { platform: 'win32', env, home: 'C:\\me', files } as const;
  return { clock, finder: new ProgramFinder(machine, clock, async () => 'C:\\fresh') };
}

test("npm's shim gives node and the script, and a whole Codex build beats a newer one", async () => {
  const builds = 'C:\\local\\OpenAI\\Codex\\bin';
  const { finder } = windowsWith({
    'C:\\node\\node.exe': '',
    'C:\\node\\gemini.cmd': 'IF EXIST "%dp0%\\node.exe" (…) "%_prog%" "%dp0%\\node_modules\\gemini\\cli.js" %*',
    'C:\\node\\node_modules\\gemini\\cli.js': '',
    'C:\\node\\copilot.cmd': '"%~dp0\\gone.js"',
    [`${builds}\\old\\codex.exe`]: '',
    [`${builds}\\old\\codex-code-mode-host.exe`]: '',
    [`${builds}\\new\\codex.exe`]: '',
  });
  expect(await finder.find('gemini')).toEqual({
    command: 'C:\\node\\node.exe',
    prefixArgs: ['C:\\node\\node_modules\\gemini\\cli.js'],
    path: 'C:\\node\\gemini.cmd',
  });
  expect(await finder.find('copilot')).toBeUndefined();
  expect((await finder.find('codex'))?.path).toBe(`${builds}\\old\\codex.exe`);
});

test("a miss is kept for a minute, and only a forced lookup reads the registry's PATH", async () => {
  const disk = { 'C:\\fresh\\grok.exe': '' };
  const { finder, clock } = windowsWith(disk);
  expect([await finder.find('kimi'), await finder.find('grok')]).toEqual([undefined, undefined]);
  Object.assign(disk, { 'C:\\me\\.kimi-code\\bin\\kimi.exe': '' });
  expect(await finder.find('kimi')).toBeUndefined();
  expect(await finder.find('grok', { force: true })).toBeDefined();
  clock.advance(60_000);
  expect(await finder.find('kimi')).toBeDefined();
});

test("the registry's PATH keeps only whole absolute folders", () => {
  const user = {
    code: 0,
    stdout: 'HKCU\r\n    Path    REG_EXPAND_SZ    %userprofile%\\bin; "C:\\Tools";relative;C:\\%UNSET%\r\n',
  };
  expect(registryPath([{ code: 1, stdout: '' }, user], { USERPROFILE: 'C:\\me' })).toBe('C:\\me\\bin;C:\\Tools');
  expect(registryPath([{ code: null, stdout: '' }, user], {})).toBeUndefined();
});
