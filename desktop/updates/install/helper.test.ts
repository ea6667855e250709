import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { appImageHelper } from './app-image-helper.ts';
import { HelperInstaller } from './helper-installer.ts';
import { type HelperLaunch, type HelperOutcome, runHelper } from './helper-launch.ts';

/** What the program at `path` was started with, once it was. */
function playedApp(path: string, name: string): void {
  writeFileSync(path, `#!/bin/sh\necho "${name} $*" > "$(dirname "$0")/started"\n`);
  chmodSync(path, 0o755);
}

test.each([
  ['released', 'new --company=c --updated', 'replaced; new version starts'],
  ['missing', 'old --company=c --updated', 'replacing failed; the old version starts'],
  ['changed since', 'old --company=c --updated', 'replacing failed; the old version starts'],
])(
  'once the app has ended, the helper puts an update (%s) into its place and starts it',
  async (state, started, note) => {
    const folder = tempFolder();
    const [target, update, log] = ['app', 'update', 'update-helper.log'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ];
    playedApp(target, 'old');
    playedApp(update, 'new');
    const sum = createHash('sha512').update(readFileSync(update)).digest('hex');
    if (state === 'missing') rmSync(update);
    if (state === 'changed since') playedApp(update, 'hostile');
    const app = spawn('cat');
    const launch = appImageHelper({ pid: app.pid ?? 0, update, sum, target, log, args: ['--company=c'] });
    const ended = new Promise<void>((resolve, reject) => {
      runHelper(launch, { logs: folder }, { started: () => app.kill(), failed: reject, ended: resolve });
    });
    await ended;
    expect(readFileSync(join(folder, 'started'), 'utf8')).toBe(`${started}\n`);
    expect(readFileSync(log, 'utf8')).toContain(note);
  },
);

test('one company at a time holds the lock, and a dead one loses it', async () => {
  const logs = tempFolder();
  const lock = join(logs, 'lock');
  const run = async (code: number) => {
    const script = `echo "$TAMSEL_UPDATE_AFTER" > after; exit ${code}`;
    const launch: HelperLaunch = { command: '/bin/sh', args: ['-c', script], cwd: logs, handoff: true, lock };
    const env = { TAMSEL_UPDATE_AFTER: 'old', PATH: process.env.PATH };
    const how = await new Promise((resolve) =>
      runHelper(launch, { logs, env }, { started: () => resolve('started'), failed: resolve }),
    );
    return { how, after: readFileSync(join(logs, 'after'), 'utf8').trim(), held: existsSync(lock) };
  };
  expect(await run(1)).toMatchObject({ how: { code: 'HANDOFF_EXIT_1' }, after: '', held: false });
  expect(await run(0)).toEqual({ how: 'started', after: '', held: true });
  expect(await run(0)).toEqual({ how: 'started', after: '1', held: true });
  expect(await run(1)).toMatchObject({ held: true });
  utimesSync(lock, 1, 1);
  expect(await run(0)).toEqual({ how: 'started', after: '', held: true });
});

test('a second request only quits, and without a helper the installer runs by itself', () => {
  const done: string[] = [];
  let outcome: HelperOutcome | undefined;
  const installer = new HelperInstaller({
    launchFor: () => ({ command: 'helper', args: [], cwd: '/' }),
    logs: '',
    quit: () => void done.push('quit'),
    log() {},
    installDirectly: () => void done.push('direct'),
    run(_, hears) {
      done.push('run');
      outcome = hears;
    },
  });
  const install = () => installer.quitAndInstall({ path: '', sha512: '', version: '' });
  install();
  install();
  outcome?.failed(new Error('No.'));
  install();
  outcome?.started();
  install();
  expect(done).toEqual(['run', 'direct', 'run', 'quit', 'quit']);
});
