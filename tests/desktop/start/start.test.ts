import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { desktopApp, runtimeCli } from '../../../scripts/folders.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from '../window/play-screen.ts';

const personToken = 'the-person-at-this-test';

/** Starts the built app of one company on a screen, again and again. */
async function onScreen() {
  const screen = await playScreen();
  const data = tempFolder();
  const env: NodeJS.ProcessEnv = emptyEnvironment(join(data, '.home'), {
    DISPLAY: screen.display,
    OSTREL_TEST_DATA: data,
    OSTREL_FAKE_ENGINE: '1',
    OSTREL_PERSON_TOKEN: personToken,
  });
  const start = (...words: string[]) => {
    const child = spawn(process.execPath, [desktopApp, ...words], { env, stdio: 'ignore' });
    onTestFinished(() => void child.kill('SIGKILL'));
    return { child, ended: new Promise((resolve) => child.once('exit', resolve)) };
  };
  const runState = () => JSON.parse(readFileSync(join(data, 'run-state.json'), 'utf8'));
  return { ...screen, env, data, start, runState };
}

test('a company has one app: a second start brings it to the front, and the next knows how it ended', async () => {
  const { hands, title, data, start, runState } = await onScreen();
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
  // The browser's own watchers end a moment after it.
  await expect.poll(() => execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(data);
});

test('after a quit, the app starts again for a reminder, and rings it on time', async () => {
  const { title, data, start, runState } = await onScreen();
  const app = start();
  await expect.poll(title).toBe('Tamsel');
  await expect.poll(() => existsSync(join(data, 'runtime.json'))).toBe(true);
  const slotAt = Date.now() + 40_000;
  const { port } = JSON.parse(readFileSync(join(data, 'runtime.json'), 'utf8'));
  const added = await fetch(`http://127.0.0.1:${port}/rpc`, {
    method: 'POST',
    headers: { authorization: `Bearer ${personToken}`, 'content-type': 'application/json' },
    body: JSON.stringify({ method: 'tasks.addLine', params: { text: 'Call Bo', clientId: 'one', slotAt } }),
  });
  expect(await added.json()).toHaveProperty('result');
  app.child.kill('SIGINT');
  expect(await app.ended).toBe(0);

  const patience = { timeout: 80_000 };
  await expect.poll(runState, patience).toMatchObject({ state: 'running' });
  const { pid } = runState();
  onTestFinished(() => void attempt(() => process.kill(pid, 'SIGKILL')));
  const ringedAt = () => {
    const db = new Sqlite(join(data, 'ostrel.db'), { readonly: true });
    const rung = db.prepare("SELECT ledger ->> 'ringedAt' AS at FROM tasks WHERE title = 'Call Bo'").get();
    db.close();
    return rung;
  };
  await expect.poll(ringedAt, patience).toEqual({ at: slotAt });
  // Nothing is due any more, so nobody waits.
  process.kill(pid, 'SIGINT');
  await expect.poll(() => execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(data);
});

test('the app ends with its screen, and does not start in the background without one', async () => {
  const { title, end, env, start, runState } = await onScreen();
  const app = start();
  await expect.poll(title).toBe('Tamsel');
  end();
  expect(await app.ended).toBe(0);
  const ended = runState();
  expect(ended).toMatchObject({ state: 'quit', by: 'system' });
  // The number of the screen that has ended may be another test's by now.
  env.DISPLAY = ':9999';
  expect(await start('--background').ended).toBe(0);
  expect(runState()).toEqual(ended);
});

test('a company whose drive is gone is not made anew', () => {
  const home = tempFolder();
  const [data, drive] = [join(home, 'drive', 'firm'), join(home, 'drive')];
  const companies = join(home, '.config', 'Tamsel Companies');
  mkdirSync(companies, { recursive: true });
  symlinkSync(join(home, 'drive', 'studio'), join(companies, 'studio'));
  const env = emptyEnvironment(home, { OSTREL_TEST_DATA: '' });
  const opened = join(companies, 'opened.json');
  writeFileSync(opened, JSON.stringify({ opened: [{ folder: data, disk: drive }] }));
  for (const words of [
    [desktopApp, `--data=${data}`, '--background'],
    [runtimeCli, '--data', data],
  ]) {
    const { stderr } = spawnSync(process.execPath, words, { env, encoding: 'utf8' });
    expect(stderr).toContain(`Your company’s folder is missing: ${data}. Connect its disk, or `);
  }
  for (const id of ['studio', 'unknown']) {
    const words = [desktopApp, `--company=${id}`, '--background'];
    const { stderr } = spawnSync(process.execPath, words, { env, encoding: 'utf8' });
    expect(stderr).toMatch(/^Could not start: The folder of this company is not there: /);
  }
  expect([readdirSync(home), readdirSync(companies)]).toEqual([['.config'], ['opened.json', 'studio']]);
});
