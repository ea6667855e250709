import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { joinWebsites } from '../../../desktop/assembly/join-websites.ts';
import type { DesktopServices } from '../../../desktop/platform/services.ts';
import { PlayedRuntime } from '../../../desktop/tabs/played-runtime.test-support.ts';
import { ManualClock } from '../../support/manual-clock.ts';
import { ManualTimers } from '../../support/manual-timers.ts';
import { standInSite } from '../../support/stand-in-site.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

const place = { x: 100, y: 50, width: 600, height: 400 };
const invoice = `new Blob(['<title>Invoice 17</title>'], { type: 'text/html' })`;

test('hidden for hours, a page stays with words in it, or when its site made it; all others come back by their address', async () => {
  const screen = await playScreen();
  const site = await standInSite({
    '/news': '<title>News</title>',
    '/letter': '<title>Letter</title><textarea oninput="document.title = value" rows="9" cols="50"></textarea>',
    '/shop': `<title>Shop</title><script>onmousedown = () => open(URL.createObjectURL(${invoice}))</script>`,
  });
  const { shell, window } = await openServedWindow(screen.display, {});
  const data = tempFolder();
  const runtime = new PlayedRuntime({ global: { tabs: [] } }, join(data, 'workspace'));
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const { browser } = joinWebsites({
    shell,
    services: {} as DesktopServices,
    data,
    clock,
    timers,
    link: { rpc: runtime.rpc, tell() {} },
    settings: { current: undefined },
    channel: { send() {} },
    async openWindow() {},
    personUses() {},
    log() {},
  })!;
  browser.attach(window);
  await browser.start();
  const titles = async () => {
    const tabs = await browser.command({ action: 'list' });
    return tabs.map(({ title, restored }) => (restored ? `(${title})` : title));
  };
  const look = async (path: string, title: string) => {
    const id = `web-${path}`;
    await browser.command({ action: 'open', id, url: `${site.url}/${path}`, space: 'global' });
    await browser.command({ action: 'show', id, bounds: place });
    await expect.poll(titles).toContain(title);
    return id;
  };

  await look('news', 'News');
  await look('letter', 'Letter');
  screen.press(200, 100);
  await expect.poll(async () => (await browser.command({ action: 'list' }))[1]?.focused).toBe(true);
  screen.hands('type', '--delay', '30', 'Dear');
  await expect.poll(titles).toContain('Dear');
  const shop = await look('shop', 'Shop');
  screen.press(300, 200);
  await expect.poll(titles).toEqual(['News', 'Dear', 'Shop', 'Invoice 17']);
  await browser.command({ action: 'hide', id: shop });

  await timers.pass(3 * hourMs);
  await expect.poll(titles).toEqual(['(News)', 'Dear', '(Shop)', 'Invoice 17']);
  await timers.pass(3 * hourMs);
  expect(await browser.relieve()).toBe(0);
  expect(await browser.mayGo('update by itself')).toBe(false);
});
