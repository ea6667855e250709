import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

const manager = fileURLToPath(new URL('greedy-manager.ts', import.meta.url));
const plainTypescript = new URL('../../support/plain-typescript.mjs', import.meta.url).href;

test('the window shows its page though a window manager has every new window first, and is slow to let go', async () => {
  const { display, color } = await playScreen([process.execPath, '--import', plainTypescript, manager]);
  const pages = { 'app.app.invalid/index.html': '<body style="background:#cc2222">' };
  const { window } = await openServedWindow(display, pages);
  window.move({ x: 400, y: 200, width: 800, height: 500 });
  // A page that lies elsewhere stays behind.
  await expect.poll(() => [color(1100, 600), color(200, 100)]).toEqual(['#cc2222', '#000000']);
});
