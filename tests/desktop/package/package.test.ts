import { execFileSync, spawn } from 'node:child_process';
import { copyFileSync, readFileSync, renameSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { appVersion } from '../../../common/version.ts';
import { projectDir } from '../../../scripts/folders.ts';
import { tempFolder } from '../../support/temp-folder.ts';

const deb = 'tamsel-linux-x64.deb';
const beside = (name: string) => fileURLToPath(new URL(name, import.meta.url));

/** Starts the PC of `clean-pc.sh`, and gives the way to read its files. */
function startPc(shared: string): (path: string) => string {
  const namespaces = ['--mount', '--net', '--pid', '--fork', '--kill-child'];
  const pc = spawn('unshare', [...namespaces, 'sh', beside('clean-pc.sh'), shared], { stdio: 'ignore' });
  const ended = new Promise((resolve) => pc.once('exit', resolve));
  onTestFinished(async () => {
    pc.kill('SIGKILL');
    await ended;
  });
  const init = () => readFileSync(`/proc/${pc.pid}/task/${pc.pid}/children`, 'utf8').trim();
  return (path) => attempt(() => readFileSync(`/proc/${init()}/root/${path}`, 'utf8')) ?? '';
}

// Only root may make a PC.
test.runIf(process.getuid?.() === 0)(
  'the package needs no Node.js, and updates itself to the file that the feed names',
  async () => {
    const shared = tempFolder();
    const feed = join(shared, 'feed');
    const options = ['--quick', '--feed', 'http://127.0.0.1:4999', '--out', feed];
    execFileSync('npm', ['run', '--silent', 'package-deb', '--', ...options], { cwd: projectDir });
    copyFileSync(join(feed, deb), join(shared, 'tamsel.deb'));
    copyFileSync(beside('serve-feed.mjs'), join(shared, 'serve-feed.mjs'));
    truncateSync(join(feed, deb), 1_000_000);

    const read = startPc(shared);
    const company = 'home/ada/.config/Tamsel';
    const log = () => read(`${company}/logs/main.log`);
    const installed = () => /^Package: tamsel$.+?^Version: (\S+)$/ms.exec(read('var/lib/dpkg/status'))?.[1];
    await expect.poll(log).toContain('update download failed (ERR_UPDATER_SHA512)');
    expect([installed(), log()]).toEqual(['0.0.1', expect.stringContaining('starting 0.0.1')]);

    copyFileSync(join(shared, 'tamsel.deb'), join(feed, 'whole'));
    renameSync(join(feed, 'whole'), join(feed, deb));
    await expect.poll(log).toContain(`starting ${appVersion}`);
    expect(installed()).toBe(appVersion);
    await expect.poll(() => read(`${company}/boot.json`)).toContain(appVersion);
  },
);
