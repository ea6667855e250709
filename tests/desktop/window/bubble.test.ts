import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { isRunning, playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

test('the bubble floats over the desktop, takes a to-do, and steps aside for the app', async () => {
  const { display, hands, press, color } = await playScreen();
  const app = await playApp(display, { bubble: true });
  await app.call('settings.update', { onboarding: { step: 'done' } });
  // At the screen's right edge, where the app's window does not reach.
  const beside = () => color(1262, 502);
  await app.sees('shows', '.bubble-home');
  expect(beside()).toBe('#000000');
  const window = hands('search', '--onlyvisible', '--class', '^tamsel$');
  hands('windowminimize', window);
  await expect.poll(beside).not.toBe('#000000');
  const inFront = () => hands('getwindowfocus');
  const program = inFront();
  press(1242, 502);
  await expect.poll(inFront).not.toBe(program);
  // The bubble is out of sight now, for the picture of the screen that goes with the to-do.
  hands('type', 'Order bread');
  hands('key', 'Return');
  await expect.poll(async () => (await app.call('tasks.list', {})).map(({ title }) => title)).toContain('Order bread');
  const task = (await app.call('tasks.list', {})).find(({ title }) => title === 'Order bread');
  expect(task?.files).toMatchObject([{ name: 'screen-1.png' }]);
  await expect.poll(inFront).toBe(program);

  const size = () => hands('search', '--classname', '^tamsel-floating$', 'getwindowgeometry').split('Geometry: ')[1];
  await app.sees('calls', 'Ada');
  await expect.poll(size).toBe('200x44');
  press(1243, 502);
  await app.sees('hungUp', '1.1.9');
  await expect.poll(size).toBe('44x44');

  const runtimes = app.parts('ostrel-runtime');
  expect(runtimes).toHaveLength(1);
  for (const { pid } of runtimes) process.kill(pid, 'SIGKILL');
  press(1242, 502);
  await expect.poll(inFront).not.toBe(program);
  hands('type', 'Order milk');
  // It says that it could not send it, until the company is there again.
  const isSent = () => {
    if (inFront() !== program) hands('key', 'Return');
    return app.call('tasks.list', {}).then((tasks) => tasks.map(({ title }) => title));
  };
  await expect.poll(isSent).toContain('Order milk');
  expect((await isSent()).filter((title) => title === 'Order milk')).toHaveLength(1);
  hands('windowactivate', window);
  await expect.poll(beside).toBe('#000000');
  hands('windowminimize', window);
  await expect.poll(beside).not.toBe('#000000');
  app.press('Hide bubble');
  await expect.poll(beside).toBe('#000000');
});

test('two companies show one bubble, which lies on neither’s window, and it outlives the one that showed it', async () => {
  const { display, hands } = await playScreen();
  const home = tempFolder();
  // A search that finds none fails.
  const bubbles = () =>
    attempt(() => hands('search', '--onlyvisible', '--classname', '^tamsel-floating$').split('\n').length) ?? 0;
  const first = await playApp(display, { bubble: true, home });
  await expect.poll(first.log).toContain('bubble lock held: this company');
  const second = await playApp(display, { bubble: true, home });
  await expect.poll(second.log).toContain('bubble lock held by another company');
  await expect.poll(bubbles).toBe(0);
  const windows = hands('search', '--onlyvisible', '--class', '^tamsel$').split('\n');
  for (const window of windows) hands('windowminimize', window);
  await expect.poll(bubbles).toBe(1);
  first.kill();
  await second.sees('shows', '.bubble-home');
  await expect.poll(bubbles).toBe(1);

  for (const { pid } of second.parts('-floating')) if (isRunning({ pid })) process.kill(pid, 'SIGKILL');
  await expect.poll(second.log).toContain('bubble lost');
  await second.sees('shows', '.bubble-home');
  const parts = second.parts('');
  second.press('Quit');
  expect(await second.ended).toBe(0);
  await expect.poll(() => parts.filter(isRunning)).toEqual([]);
});
