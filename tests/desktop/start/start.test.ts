import { execFileSync, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { desktopApp } from '../../../scripts/folders.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from '../window/play-screen.ts';

test('a company has one app: a second start brings it to the front, and the next knows how it ended', async () => {
  const { display, hands, title } = await playScreen();
  const data = tempFolder();
  const env = emptyEnvironment(join(data, '.home'), {
    DISPLAY: display,
    OSTREL_TEST_DATA: data,
    OSTREL_FAKE_ENGINE: '1',
  });
  const start = () => {
    const child = spawn(process.execPath, [desktopApp], { env, stdio: 'ignore' });
    onTestFinished(() => void child.kill('SIGKILL'));
    return { child, ended: new Promise((resolve) => child.once('exit', resolve)) };
  };
  const runState = () => JSON.parse(readFileSync(join(data, 'run-state.json'), 'utf8'));

  const first = start();
  await expect.poll(title).toBe('Tamsel');
  hands('search', '--onlyvisible', '--class', '^tamsel$', 'windowminimize');
  await expect.poll(title).toBeUndefined();
  expect(await start().ended).toBe(0);
  await expect.poll(title).toBe('Tamsel');

  first.child.kill('SIGKILL');
  await first.ended;
  const next = start();
  const ends = [expect.any(Number)];
  await expect.poll(runState).toMatchObject({ state: 'running', pid: next.child.pid, ends });
  await expect.poll(title).toBe('Tamsel');
  next.child.kill('SIGINT');
  expect(await next.ended).toBe(0);
  expect(runState()).toMatchObject({ state: 'quit', by: 'person', ends });
  expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(data);
});
