import { expect, test } from 'vitest';
import { playScreen } from './play-screen.ts';
import { playWebsites } from './play-websites.ts';

test('the window grows by its corner and shrinks by its edge, also where a website reaches it', async () => {
  const screen = await playScreen();
  const { tabs } = await playWebsites(screen.display);
  const tab = tabs.open();
  await tab.load('data:text/html,<body style="background:%23cc2222">');
  tab.place({ x: 400, y: 50, width: 400, height: 450 });
  await expect.poll(() => screen.color(780, 480)).toBe('#cc2222');
  await screen.drag([798, 498], [898, 598]);
  await expect.poll(() => screen.place()).toEqual([0, 0, 900, 600]);
  await screen.drag([1, 300], [101, 300]);
  await expect.poll(() => screen.place()).toEqual([100, 0, 800, 600]);
});
