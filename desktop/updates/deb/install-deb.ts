import { createReadStream, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { type Spawn, spawnProcess } from '../../../machine/processes/spawn-process.ts';
import type { Download } from '../feed/download-file.ts';
import type { InstallAuthorization } from '../updater.ts';
import { debRefusal, mismatchRefusal } from './deb-refusals.ts';
import { installedMark, installScript, readyMark } from './install-script.ts';

interface DebInstall {
  update: Pick<Download, 'path' | 'sha512'>;
  log(text: string): void;
  spawn?: Spawn;
}

const pkexec = '/usr/bin/pkexec';

/**
 * The system asks for the password. The answer comes once that was right and the package is the one that the feed
 * names; nothing is installed before `run`.
 */
export async function installDeb({ update, log, spawn = spawnProcess }: DebInstall): Promise<InstallAuthorization> {
  const sum = Buffer.from(update.sha512, 'base64').toString('hex');
  const size = attempt(() => statSync(update.path).size);
  if (!size || sum.length !== 128) throw mismatchRefusal();

  const args = ['--disable-internal-agent', '/bin/sh', '-c', installScript, 'tamsel-update', String(size), sum];
  const child = spawn(pkexec, args, { cwd: '/', stdio: 'pipe' });
  const { stdin, stdout, stderr } = child;
  if (!stdin || !stdout || !stderr) throw debRefusal(127);
  const file = createReadStream(update.path, { end: size - 1 });
  let said = '';
  let problems = '';
  const ended = new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(127));
    child.once('close', resolve);
  });
  const ready = new Promise<boolean>((resolve) => {
    stdout.setEncoding('utf8').on('data', (text: string) => {
      said = lastChars(said + text, 4_000);
      if (said.includes(readyMark)) resolve(true);
    });
    void ended.then(() => resolve(false));
  });
  stderr.setEncoding('utf8').on('data', (text: string) => (problems = lastChars(problems + text, 4_000)));
  // The script may end before it has read everything.
  stdin.on('error', () => {});
  file.on('error', () => stdin.end());
  file.pipe(stdin, { end: false });
  void ended.then((code) => {
    file.destroy();
    if (code === 0) return;
    const detail = lastChars(problems.trim(), 600);
    log(`update package install ended with ${code ?? 'a signal'}${detail && `: ${detail}`}`);
  });

  if (!(await ready)) throw debRefusal((await ended) || null);
  return {
    async run() {
      if (stdin.writable) stdin.end('install\n');
      const code = await ended;
      if (code !== 0 || !said.includes(installedMark)) throw debRefusal(code || null);
    },
    abort: () => void stdin.end(),
  };
}
