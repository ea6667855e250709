import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import type { Box } from '../../../common/desktop/hands.ts';
import { ownPageMark } from '../../../common/desktop/own-page.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { ComputerUse } from '../../../runtime/computer/computer-use.ts';
import { findChromium } from '../../../scripts/find-chromium.ts';
import { toolsOf } from '../../support/call-tool.ts';
import { decodeJpeg } from '../../support/decode-jpeg.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testCompany } from '../../support/test-company.ts';
import { playHands } from './play-hands.ts';

// In Secure mode an agent sees the programs that are open to it, whatever else lies on the person's screen.

async function secureDesk(security: Partial<SecuritySettings>) {
  const desk = await playHands();
  const { services, mara } = await testCompany();
  services.computer = new ComputerUse(services, { helper: desk.hands, platform: 'linux' });
  services.settings.update({ security: { mode: 'secure', ...security } });
  const call = toolsOf(services, mara);
  /** What the agent gets of the whole screen, and the color of one of its points. */
  const look = async () => {
    const { content, text } = await call('computer.screenshot');
    const [image] = content;
    if (image?.type !== 'image') throw new Error(text);
    const picture = decodeJpeg(Buffer.from(image.dataBase64, 'base64'));
    const color = (x: number, y: number) => [...picture.pixels.subarray((y * picture.width + x) * 4).subarray(0, 3)];
    return { text, picture, color };
  };
  const placeOf = async (hwnd: number) =>
    (await desk.hands.call('windows', {})).find((window) => window.hwnd === hwnd)?.rect as Box;
  return { ...desk, services, call, look, placeOf };
}

const isBlack = (color: number[]) => color.every((part) => part < 16);

test('a picture shows the open program, and black where closed ones and our own window lie', async () => {
  const { start, run, windowOf, quiet, look, placeOf, call } = await secureDesk({
    computer: 'chosen',
    computerApps: ['ledger'],
  });
  const ledger = join(tempFolder(), 'ledger');
  copyFileSync('/usr/bin/zenity', ledger);
  const size = ['--width=420', '--height=300'];
  start('zenity', '--text-info', '--title=Diary', ...size);
  start('zenity', '--class=tamsel', '--text-info', '--title=Chats', ...size);
  const [diary, chats] = [await windowOf('Diary'), await windowOf('Chats')];
  start(ledger, '--text-info', '--title=Ledger', ...size);
  const open = await windowOf('Ledger');
  for (const [window, x, y] of [
    [diary, 20, 40],
    [chats, 540, 40],
    [open, 300, 250],
  ] as const)
    await run('xdotool', 'windowmove', String(window), String(x), String(y));
  await quiet();
  const { text, color } = await look();
  const middle = async (window: number, dx: number, dy: number) => {
    const [x, y] = await placeOf(window);
    return color(x + dx, y + dy);
  };
  expect(text).toContain('Black: what is not open to me (Tamsel, zenity)');
  expect(isBlack(await middle(diary, 100, 100))).toBe(true);
  expect(isBlack(await middle(chats, 300, 100))).toBe(true);
  // It lies over both.
  for (const [dx, dy] of [
    [40, 20],
    [210, 150],
    [380, 20],
  ] as const)
    expect(isBlack(await middle(open, dx, dy))).toBe(false);
  expect((await call('computer.ui_tree', { window: chats })).text).not.toContain('edit');
});

test('a closed window that moves while the picture is taken shows nowhere in it', async () => {
  const { env, look, quiet } = await secureDesk({ computer: 'chosen', computerApps: ['ledger'] });
  await quiet();
  const desk = await Desk.connect(env.DISPLAY ?? '');
  const window = desk.client.AllocID();
  const magenta = 0xff00ff;
  const how = { overrideRedirect: true, backgroundPixel: magenta };
  desk.do('CreateWindow', window, desk.root, 0, 0, 300, 300, 0, 0, 0, 0, how);
  desk.do('MapWindow', window);
  let moves = true;
  onTestFinished(() => void (moves = false));
  const moving = (async () => {
    while (moves) {
      desk.do('MoveWindow', window, Math.round(Math.random() * 700), Math.round(Math.random() * 400));
      await desk.settled();
      await pause(2);
    }
  })();
  const shown: number[] = [];
  for (let round = 0; round < 5; round++) {
    const { pixels } = (await look()).picture;
    let seen = 0;
    for (let at = 0; at < pixels.length; at += 4)
      seen += Number((pixels[at] ?? 0) > 150 && (pixels[at + 1] ?? 0) < 100 && (pixels[at + 2] ?? 0) > 150);
    shown.push(seen);
  }
  moves = false;
  await moving;
  desk.close();
  expect(shown).toEqual([0, 0, 0, 0, 0]);
});

test('with every program open, a browser is closed from the moment that it shows our page', async () => {
  const { start, windowOf, call, look, placeOf, quiet } = await secureDesk({ computer: 'yes' });
  const browse = (title: string) =>
    start(
      findChromium() ?? 'chromium',
      '--no-sandbox',
      '--no-first-run',
      '--password-store=basic',
      '--force-renderer-accessibility',
      `--user-data-dir=${profile}`,
      `data:text/html;charset=utf-8,<title>${encodeURIComponent(title)}</title><button>Allow ${title.length}</button>`,
    );
  const profile = tempFolder();
  browse('News');
  const window = await windowOf('News');
  await quiet();
  expect((await call('computer.windows')).text).toContain('News');
  expect((await call('computer.ui_tree', { window })).text).toContain('Allow 4');
  browse(`Tamsel${ownPageMark}`);
  await windowOf('Tamsel');
  const read = await call('computer.ui_tree', { window });
  expect(read).toMatchObject({ isError: true, text: expect.stringContaining('shows Tamsel itself') });
  expect((await call('computer.ui_tree', { window, name: 'Allow' })).text).not.toContain('Allow 7');
  const [x, y, width, height] = await placeOf(window);
  expect(isBlack((await look()).color(x + Math.round(width / 2), y + Math.round(height / 2)))).toBe(true);
});
