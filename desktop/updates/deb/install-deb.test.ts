import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { delimiter, join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { debInstallCommand } from '../../../common/desktop/deb-install-command.ts';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { installDeb } from './install-deb.ts';

/** The real script, without the password, on a system whose package tools are played. */
function setUp({ name = 'tamsel', apt = 'exit 0' } = {}) {
  const folder = tempFolder();
  const program = (file: string, script: string) => {
    writeFileSync(join(folder, file), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, file), 0o755);
  };
  program('dpkg-deb', `echo ${name}`);
  program('apt-get', `for last; do :; done; cat "$last" > "${folder}/installed"; ${apt}`);
  const path = join(folder, 'update.deb');
  const content = 'package\n'.repeat(100_000);
  writeFileSync(path, content);
  const lines: string[] = [];
  const install = (sha512 = createHash('sha512').update(content).digest('base64')) =>
    installDeb({
      update: { path, sha512 },
      log: (text) => lines.push(text),
      spawn: (_, [, shell = '', ...args], options) =>
        spawnProcess(shell, args, { ...options, env: { PATH: [folder, process.env.PATH].join(delimiter) } }),
    });
  const installed = () => existsSync(join(folder, 'installed')) && readFileSync(join(folder, 'installed'), 'utf8');
  return { install, installed, content, lines };
}

test('the checked package is installed only once the app says so', async () => {
  const { install, installed, content } = setUp();
  const first = await install();
  first.abort();
  await expect(first.run()).rejects.toMatchObject({ next: 'manual' });
  expect(installed()).toBe(false);
  await (await install()).run();
  expect(installed()).toBe(content);
});

test('a file that is not the one of the feed, or another package, never reaches the installer', async () => {
  const { install, installed, lines } = setUp();
  await expect(install(Buffer.alloc(64).toString('base64'))).rejects.toMatchObject({ next: 'redownload' });
  await expect(install('short')).rejects.toMatchObject({ next: 'redownload' });
  expect(lines).toEqual(['update package install ended with 12']);
  const other = setUp({ name: 'other' });
  await expect(other.install()).rejects.toMatchObject({ next: 'manual' });
  expect([installed(), other.installed()]).toEqual([false, false]);
});

test('what the package manager says decides how to go on', async () => {
  const busy = setUp({ apt: 'echo "E: Could not get lock"; exit 100' });
  await expect((await busy.install()).run()).rejects.toMatchObject({ next: 'retry', quiet: false });
  expect(busy.lines).toEqual(['update package install ended with 14: E: Could not get lock']);
  const broken = setUp({ apt: 'exit 100' });
  await expect((await broken.install()).run()).rejects.toMatchObject({ next: 'manual' });
});

test.each([
  ['Téléchargements', 'echo "$HOME/Téléchargements"'],
  ['Downloads', 'exit 127'],
])('the command for a terminal finds the newest package in %s', (downloads, answer) => {
  const home = tempFolder();
  for (const [name, script] of Object.entries({ sudo: 'echo "$3"', 'xdg-user-dir': answer }))
    writeFileSync(join(home, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const files = ['tamsel-linux-x64.deb', 'tamsel-linux-x64 (1).deb'].map((name) => join(home, downloads, name));
  writeFiles(home, Object.fromEntries(files.map((path) => [relative(home, path), ''])));
  utimesSync(files[0]!, 1, 1);
  const env = { HOME: home, PATH: [home, process.env.PATH].join(delimiter) };
  expect(execFileSync('sh', ['-c', debInstallCommand], { env, encoding: 'utf8' }).trim()).toBe(files[1]);
});
