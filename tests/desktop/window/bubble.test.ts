import { expect, test } from 'vitest';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

test('the bubble floats over the desktop, takes a to-do, and goes away when it is told to', async () => {
  const { display, hands, press, color } = await playScreen();
  const app = await playApp(display, { bubble: true });
  await app.call('settings.update', { onboarding: { step: 'done' } });
  // At the screen's right edge, where the app's window does not reach.
  const beside = () => color(1262, 502);
  await expect.poll(beside).not.toBe('#000000');
  await app.sees('shows', '.bubble-home');
  press(1242, 502);
  const inPanel = () => color(1262, 420);
  await expect.poll(inPanel).not.toBe('#000000');
  await expect
    .poll(async () => {
      hands('type', 'Order bread');
      hands('key', 'Return');
      return (await app.call('tasks.list', {})).map(({ title }) => title);
    })
    .toContain('Order bread');
  await expect.poll(inPanel).toBe('#000000');
  app.press('Hide bubble');
  await expect.poll(beside).toBe('#000000');
});
