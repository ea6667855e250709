import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { standInPrograms } from '../../../../tests/support/stand-in-programs.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { gitReady } from './git-for.ts';
import { GitRunner } from './git-runner.ts';

function runnerWith(script: string) {
  const temp = tempFolder();
  const paths = { workspace: tempFolder(), temp };
  return { ...paths, runner: new GitRunner({ paths, env: { PATH: standInPrograms({ git: script }) } }) };
}

test.each([
  ['echo git version 2.30.2', 'Git 2.31 or newer is needed (found 2.30.2).'],
  ['echo git version 2.31.0.windows.1', undefined],
  ['echo git version 3.0.0', undefined],
  ['exit 1', 'Git did not answer (git --version). Try again.'],
])('a git that answers with `%s`', async (script, problem) => {
  const services = await testServices({}, { PATH: standInPrograms({ git: script }) });
  const ready = gitReady(services).then(
    () => undefined,
    (error: Error) => error.message,
  );
  expect(await ready).toBe(problem);
});

test('a git inside the workspace is never run', async () => {
  const folder = standInPrograms({ git: 'echo git version 9.9' });
  const runner = new GitRunner({ paths: { workspace: folder, temp: folder }, env: { PATH: `bin:${folder}` } });
  await expect(runner.version()).rejects.toThrow('Git is not installed on this PC.');
});

test('a command that hangs ends with all it started, and may take its lock away first', async () => {
  const { runner, temp } = runnerWith(`trap '/bin/rm lock; exit 1' TERM; echo >lock; /bin/sleep 60 & wait`);
  const result = await runner.run('.', ['merge'], { timeoutMs: 300 });
  expect(result).toEqual({ stdout: '', stderr: '', timedOut: true });
  expect(existsSync(join(temp, 'lock'))).toBe(false);
});

test('a command has ended although something it started goes on in the background', async () => {
  // And it writes into no pipe, which would break together with the runtime and end a merge halfway.
  const { runner } = runnerWith('/bin/sleep 60 & [ -p /dev/stdout ] || echo $!');
  const left = Number(await runner.out('.', ['fetch'], { timeoutMs: 5000 }));
  expect(process.kill(left)).toBe(true);
});

test('output is cut at its bound, and a failure names no folder above the workspace', async () => {
  const { runner, workspace } = runnerWith(
    `for last; do :; done; [ "$last" = long ] && exec /usr/bin/head -c 3000000 /dev/zero; echo "fatal: $last" >&2; exit 128`,
  );
  const { stdout, truncated } = await runner.run('.', ['show', 'long']);
  expect([stdout.length, truncated]).toEqual([2 * 1024 * 1024, true]);
  await expect(runner.out('.', ['show', join(workspace, 'site')])).rejects.toThrow(
    /^git show failed: fatal: <workspace>\/site$/,
  );
});

test('two commands run at once, and the work on one repository in order, also after a failure', async () => {
  // `mkdir` fails when as many as two others are at work. The first waits for a second one.
  const { runner, temp } = runnerWith(
    `for place in 1 2 none; do /bin/mkdir $place 2>/dev/null && break; done; [ $place = 1 ] || : > two; until [ -e two ]; do /bin/sleep 0.05; done; /bin/sleep 0.1; /bin/rmdir $place; echo $place`,
  );
  const places = await Promise.all(Array.from({ length: 6 }, () => runner.out('.', ['status'])));
  expect(new Set(places)).toEqual(new Set(['1\n', '2\n']));

  const order: string[] = [];
  const failing = runner.serial(temp, async () => {
    await runner.run('.', ['status']);
    order.push('first');
    throw new Error('failed');
  });
  const next = runner.serial(temp, async () => void order.push('second'));
  await expect(failing).rejects.toThrow('failed');
  await next;
  expect(order).toEqual(['first', 'second']);
});
