import { expect, test } from 'vitest';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

test('a minimised window is not taken for one that the person looks at, so it gets notices', async () => {
  const { display } = await playScreen();
  const { window } = await openServedWindow(display, {});
  const inFront = { focused: true, minimized: false };
  await expect.poll(() => window.state).toMatchObject(inFront);
  window.minimize();
  await expect.poll(() => window.state).toMatchObject({ focused: false, minimized: true });
  window.restore();
  await expect.poll(() => window.state).toMatchObject(inFront);
});
