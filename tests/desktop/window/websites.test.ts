import { execFileSync, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { type SitePage, standInSite } from '../../support/stand-in-site.ts';
import { playScreen } from './play-screen.ts';
import { inPage, playWebsites } from './play-websites.ts';

const green = '#22aa44';
const blue = '#336699';
const document = (content: string) => `<!doctype html><body style="background:${green};margin:0">${content}`;

test('a website stands in its place over the app, and the person works in it as in any browser', async () => {
  const screen = await playScreen();
  const desk = await Desk.connect(screen.display);
  // Two pixels make a point of a page.
  await desk.setProperty(desk.root, 'RESOURCE_MANAGER', 'STRING', 'Xft.dpi:\t192\n');
  const site = await standInSite({
    '/': document(`<textarea style="display:block;margin:5px;width:100px;height:50px"></textarea>
      <a href="/next" target="_blank" rel="opener">next</a> <a href="/file">file</a>`),
    '/next': document('next'),
    '/file': (response) => response.setHeader('content-disposition', 'attachment; filename="plan.txt"').end('Monday'),
  });
  const { tabs, window, folder, popUps, menus, saved, zooms, typedInApp } = await playWebsites(screen.display);
  const tab = tabs.open();
  tab.place({ x: 200, y: 50, width: 180, height: 150 });
  await tab.load(site.url);
  await expect.poll(() => [screen.color(402, 102), screen.color(758, 398)]).toEqual([green, green]);
  expect([screen.color(396, 102), screen.color(402, 96), screen.color(764, 398)]).toEqual([blue, blue, blue]);

  expect(await inPage(tab, 'navigator.languages')).toEqual(['de-AT', 'de']);

  screen.press(450, 150);
  await expect.poll(() => tab.state.focused).toBe(true);
  screen.hands('type', 'for the site');
  await expect.poll(() => inPage(tab, 'document.activeElement.value')).toBe('for the site');
  // Taken from the page, while its own keys go on to it.
  screen.hands('key', 'ctrl+a');
  screen.hands('key', 'ctrl+l');
  await expect.poll(() => tab.state.focused).toBe(false);
  screen.hands('type', 'for the app');
  await expect.poll(typedInApp).toBe('for the app');
  expect(await inPage(tab, 'String(getSelection())')).toBe('for the site');

  const link = async (name: string): Promise<[number, number]> => {
    const box = `[...document.links].find((link) => link.text === '${name}').getBoundingClientRect()`;
    const { x, y } = (await inPage(tab, `(({ x, y }) => ({ x, y }))(${box})`)) as { x: number; y: number };
    return [400 + 2 * x + 10, 100 + 2 * y + 10];
  };
  const [x, y] = await link('next');
  screen.press(x, y);
  await expect.poll(() => popUps).toMatchObject([{ url: `${site.url}/next`, asked: 'front', opener: tab }]);
  expect(await inPage(popUps[0]?.tab, 'opener.document.links.length')).toBe(2);
  screen.hands('click', '3');
  await expect.poll(() => menus).toMatchObject([{ x: (x - 400) / 2, y: (y - 100) / 2, link: `${site.url}/next` }]);
  screen.press(...(await link('file')));
  await expect.poll(() => saved).toEqual(['saved plan.txt']);
  expect(readFileSync(join(folder, 'plan.txt'), 'utf8')).toBe('Monday');

  screen.hands('keydown', 'ctrl', 'click', '4', 'keyup', 'ctrl');
  await expect.poll(() => zooms).toEqual([expect.closeTo(1.1)]);
  await tab.load(site.url.replace('127.0.0.1', 'localhost'));
  await expect.poll(() => inPage(tab, 'devicePixelRatio')).toBeCloseTo(2.2);
  await tab.load(site.url);

  // Its question needs more room than it has.
  const answer = inPage(tab, 'confirm("Sure?")');
  await expect.poll(() => screen.color(300, 380)).not.toBe(blue);
  screen.hands('key', 'Return');
  expect(await answer).toBe(true);
  await expect.poll(() => screen.color(300, 380)).toBe(blue);

  // So does the browser's own, before another program opens.
  await inPage(tab, 'void (location = "meeting://join")');
  await expect.poll(() => screen.color(300, 380)).not.toBe(blue);
  screen.hands('key', 'Escape');
  await expect.poll(() => screen.color(300, 380)).toBe(blue);

  // An agent at work in it may not go everywhere.
  site.pages['/detour'] = (response) => response.writeHead(302, { location: '/closed' }).end();
  await tabs.holdDocuments(({ url }) => !url.endsWith('/closed'));
  for (const path of ['/closed', '/detour', '/next']) await inPage(tab, `void open('${path}')`);
  await expect.poll(() => popUps.length).toBe(2);
  expect(site.requests.map(({ path }) => path)).toContain('/detour');
  expect(site.requests.map(({ path }) => path)).not.toContain('/closed');

  window.move({ x: 100, y: 150, width: 900, height: 600 });
  await expect.poll(() => [screen.color(502, 252), screen.color(496, 252)]).toEqual([green, blue]);
  tab.park(false);
  await expect.poll(() => screen.color(502, 252)).toBe(blue);
  desk.close();
});

test('an invoice that a shop writes into an empty tab has its name there, and the menu of the app', async () => {
  const screen = await playScreen();
  const site = await standInSite({ '/': document('shop') });
  const { tabs, popUps, menus } = await playWebsites(screen.display);
  const tab = tabs.open();
  await tab.load(site.url);
  await inPage(tab, 'void open("").document.write("<title>Invoice</title>17")');
  await expect.poll(() => popUps[0]?.tab.state.title).toBe('Invoice');
  popUps[0]?.tab.place({ x: 100, y: 100, width: 600, height: 500 });
  await expect.poll(() => inPage(popUps[0]?.tab, 'innerWidth')).toBe(600);
  screen.press(400, 400);
  screen.hands('click', '3');
  await expect.poll(() => menus).toHaveLength(1);
});

test('a website fills its place in full screen, which Escape ends, and when it makes its own window smaller', async () => {
  const screen = await playScreen();
  const site = await standInSite({ '/': document('<p id="video" onclick="video.requestFullscreen()">play') });
  const { tabs } = await playWebsites(screen.display);
  const tab = tabs.open();
  tab.place({ x: 100, y: 100, width: 600, height: 400 });
  await tab.load(site.url.replace('127.0.0.1', 'localhost'));
  await expect.poll(() => screen.color(400, 300)).toBe(green);
  const video = () => inPage(tab, '[video.clientWidth, video.clientHeight, document.fullscreenElement === video]');
  const before = await video();
  screen.press(110, 125);
  await expect.poll(video).toEqual([600, 400, true]);
  screen.hands('key', 'Escape');
  await expect.poll(video).toEqual(before);
  const size = () => inPage(tab, '[innerWidth, innerHeight, screenX]');
  await expect.poll(size).toEqual([600, 400, 100]);
  await inPage(tab, 'moveTo(300, 300), resizeTo(250, 200), new Promise((resolve) => (onresize = resolve))');
  await expect.poll(size).toEqual([600, 400, 100]);
});

test('a cleared history leaves no address in the browser’s own files', async () => {
  const screen = await playScreen();
  const site = await standInSite({ '/clinic': document('<title>Results</title>') });
  const { tabs, folder } = await playWebsites(screen.display);
  const tab = tabs.open();
  await tab.load(`${site.url}/clinic?code=4711`);
  const kept = () =>
    ['History', 'History-journal'].some((name) => {
      const content = attempt(() => readFileSync(join(folder, 'websites', 'Default', name), 'latin1'));
      return content?.includes('code=4711');
    });
  // It writes them now and then.
  await expect.poll(kept, { timeout: 30_000 }).toBe(true);
  await tabs.forgetPast();
  await expect.poll(kept, { timeout: 30_000 }).toBe(false);
  expect(tab.state.url).toContain('code=4711');
});

test('each file that a link saves by a new tab belongs to the page with the link, and no tab is left of it', async () => {
  const screen = await playScreen();
  const save =
    (ms: number): SitePage =>
    async (response, { url }) => {
      await delay(ms);
      response.setHeader('content-disposition', `attachment; filename="${url?.slice(1)}"`).end('Monday');
    };
  const links = ['at-once', 'soon', 'late'].map(
    (name) => `<a id="${name}" href="/${name}" target="_blank">${name}</a>`,
  );
  const pages = { '/': document(links.join(' ')), '/at-once': save(0), '/soon': save(150), '/late': save(1500) };
  const site = await standInSite(pages);
  const { tabs, popUps, saved, savers } = await playWebsites(screen.display);
  const tab = tabs.open();
  tab.place({ x: 200, y: 50, width: 180, height: 150 });
  await tab.load(site.url);
  await expect.poll(() => inPage(tab, 'document.links.length')).toBe(3);
  const ways = [
    (name: string) => `document.getElementById('${name}').click()`,
    (name: string) => `void open('/${name}')`,
    (name: string) => `document.getElementById('${name}').dispatchEvent(new MouseEvent('click', { ctrlKey: true }))`,
  ];
  const wanted: string[] = [];
  for (const press of ways) {
    for (const name of ['at-once', 'soon', 'late']) {
      await inPage(tab, press(name));
      wanted.push(`saved ${name}`);
      await expect.poll(() => saved).toEqual(wanted);
    }
  }
  expect(savers.every((one) => one === tab)).toBe(true);
  await expect.poll(() => popUps.filter((popUp) => popUp.tab.state.gone !== 'closed')).toEqual([]);
});

test('a text is found in frames and web components too, one after the other and round again', async () => {
  const screen = await playScreen();
  const other = await standInSite({ '/': document('<p style="margin-top: 2000px">find me') });
  const part = `<x-part><b>find</b></x-part><script>
    document.querySelector('x-part').attachShadow({ mode: 'open' }).innerHTML = '<p>find <slot></slot></p>'</script>`;
  const frames = `<iframe srcdoc="<p>find"></iframe><iframe src="${other.url.replace('127.0.0.1', 'localhost')}"></iframe>`;
  const site = await standInSite({ '/': document(`<p>find${part}${frames}`) });
  const { tabs } = await playWebsites(screen.display);
  const tab = tabs.open();
  tab.place({ x: 100, y: 100, width: 600, height: 500 });
  await tab.load(site.url);
  await expect.poll(() => tab.find('find', {})).toEqual({ matches: 5, active: 1 });
  const onward = async (forward: boolean) => (await tab.find('find', { next: true, forward })).active;
  const seen: number[] = [];
  for (const forward of [true, true, true, true, true, false, false]) seen.push(await onward(forward));
  expect(seen).toEqual([2, 3, 4, 5, 1, 5, 4]);
  tab.stopFind();
});

test('a website never stops the mouse, comes back after its browser was killed, and ends with the app, not with its window', async () => {
  const screen = await playScreen();
  const clicks = '<script>onmousedown = () => (clicked = Date.now())</script>';
  const site = await standInSite({ '/': document(`${clicks}hello <b>he</b>llo <p hidden>hello`) });
  const { tabs, shell, window, folder, typedInApp } = await playWebsites(screen.display);
  const tab = tabs.open();
  tab.place({ x: 400, y: 100, width: 300, height: 300 });
  await tab.load(site.url);
  await expect.poll(() => screen.color(600, 300)).toBe(green);
  screen.press(600, 300);
  await expect.poll(() => tab.state.focused).toBe(true);
  expect(await tab.find('hello', {})).toEqual({ matches: 2, active: 1 });
  expect(await tab.find('hello', { next: true, forward: false })).toEqual({ matches: 2, active: 2 });

  const env = { DISPLAY: screen.display };
  spawn('/usr/bin/xdotool', ['sleep', '0.5', 'click', '1'], { env, stdio: 'ignore' });
  const busyUntil = Date.now() + 4000;
  while (Date.now() < busyUntil);
  expect(await inPage(tab, 'clicked')).toBeLessThan(busyUntil - 1000);

  const frames = `new Promise((resolve) => {
    let count = 0;
    const paint = () => ++count && requestAnimationFrame(paint);
    paint();
    setTimeout(() => resolve(count), 1000);
  })`;
  tab.park(true, { width: 640, height: 480 });
  await expect.poll(() => inPage(tab, 'innerWidth')).toBe(640);
  expect(await inPage(tab, frames)).toBeGreaterThan(10);
  tab.park(false);
  await expect.poll(() => inPage(tab, 'document.visibilityState')).toBe('hidden');

  const running = () =>
    execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => line.includes(folder));
  const browser = running().find((line) => !line.includes('--type='));
  process.kill(Number.parseInt(browser ?? '', 10), 'SIGKILL');
  await expect.poll(() => tab.state.gone).toBe('crashed');
  screen.hands('type', 'still here');
  await expect.poll(typedInApp).toBe('still here');
  tab.place({ x: 400, y: 100, width: 300, height: 300 });
  tab.reload();
  await expect.poll(() => screen.color(600, 300)).toBe(green);
  for (const address of ['file:///etc/hostname', 'chrome://version', 'https://app.app.invalid/index.html'])
    await expect(tab.load(address)).rejects.toThrow();

  // An agent may be at work in it.
  window.destroy();
  await expect.poll(() => tab.state.shown).toBe(false);
  expect(await inPage(tab, '1 + 1')).toBe(2);
  await shell.close();
  await expect.poll(running).toEqual([]);
});
