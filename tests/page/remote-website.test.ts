import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContextOptions } from 'playwright-core';
import { expect, test } from 'vitest';
import type { WorkspaceLayout } from '../../common/records/side-tabs.ts';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { desktopWindow, newProfile, openPage, pressKeys, screens } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { PlayedWindow } from './played-window.ts';

const sheet = '<meta name="viewport" content="width=device-width"><style>body{font:40px sans-serif;margin:0}</style>';
const form = `<title>Old Foundry</title>${sheet}<form action="/booked">
<input name="for" placeholder="For whom?" style="width:100%;height:200px;font-size:40px"></form>
<p style="margin:40px">The Hall, 12 March`;
const booked = `<title>Booked</title>${sheet}<h1>Booked</h1>
<script>setTimeout(() => confirm('Print it?') && (document.title = 'Printed'), 100)</script>`;

/** The person's page, whose side pane has a website of the laptop's window. */
async function openWebsite(screen: BrowserContextOptions) {
  const sites = await webSites((path) => (path.startsWith('/booked') ? booked : form));
  const url = sites.at('1', '/');
  const window = await PlayedWindow.open(url);
  const runtime = await launchSetUpRuntime();
  const tab = { id: 'remote:laptop:web-a', panel: 'remote', device: 'laptop', tab: 'web-a', url };
  const layout = { version: 2, spaces: { global: { tabs: [tab] } } };
  writeFileSync(join(runtime.data, 'side-tabs.json'), JSON.stringify(layout));
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  link.answer = (request) => window.answer(request);
  const page = await openPage(runtime, { profile });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Side pane').click();
  const picture = (title: string) => page.getByRole('application', { name: new RegExp(`^Page on Laptop: ${title}`) });
  await picture('Old Foundry').waitFor();
  return { sites, window, runtime, link, page, button, picture };
}

test.each([screens[0]!, screens[3]!])(
  '$name: a website in the window of another PC is seen and used',
  async ({ screen }) => {
    const { sites, window, page, button, picture } = await openWebsite(screen);
    const stage = page.locator('.stage');
    const size = () => stage.evaluate(({ clientWidth, clientHeight }) => [clientWidth, clientHeight]);
    const pageSize = () => window.page.evaluate(() => [innerWidth, innerHeight]);
    await expect.poll(pageSize).toEqual(await size());

    const press = (x: number, y: number) => (screen.hasTouch ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
    const box = (await picture('Old Foundry').boundingBox())!;
    await press(box.x + 100, box.y + 100);
    const keys = page.getByRole('textbox', { name: /^Type into Page on Laptop/ });
    if (screen.hasTouch) {
      await expect.poll(() => keys.evaluate((field) => field === document.activeElement)).toBe(true);
      // The keyboard opens over the lower half.
      const before = await pageSize();
      await page.setViewportSize({ width: 390, height: 500 });
      await expect.poll(async () => (await size())[1]).toBeLessThan(400);
      await page.keyboard.type('Ada');
      await expect.poll(() => window.page.locator('input').inputValue()).toBe('Ada');
      expect(await pageSize()).toEqual(before);
      await page.setViewportSize({ width: 390, height: 844 });
    } else await page.keyboard.type('Ada');
    expect(await seriousProblems(page)).toEqual([]);
    if (screen.hasTouch) expect(await smallTouchTargets(page, '.remote-web .pane-toolbar, .touch-tools')).toEqual([]);
    await page.keyboard.press('Enter');
    await expect.poll(() => sites.hits).toContain('127.0.0.1/booked?for=Ada');

    const dialog = page.getByRole('alertdialog', { name: 'The page on Laptop asks' });
    await dialog.getByText('Print it?').waitFor();
    expect(await seriousProblems(page)).toEqual([]);
    await dialog.getByRole('button', { name: 'OK' }).click();
    await expect.poll(() => window.page.title()).toBe('Printed');
    await dialog.waitFor({ state: 'detached' });

    await button('Back').click();
    await picture('Old Foundry').waitFor();
    await expect.poll(() => button('Forward').isEnabled()).toBe(true);
    await page.getByRole('textbox', { name: 'Address' }).click();
    await page.keyboard.type(sites.at('2', '/menu'));
    await page.keyboard.press('Enter');
    await expect.poll(() => sites.hits).toContain('127.0.0.2/menu');
    await expect.poll(() => button('Forward').isDisabled()).toBe(true);
    await window.saves('bill.pdf');
    await page.getByText('Saved on Laptop · bill.pdf').waitFor();
  },
);

test("the pane's keys stay the app's over a website, and one that cannot be reached says why until it is back", async () => {
  const { window, page, button, picture, link, runtime } = await openWebsite(desktopWindow);
  const desktop = await page.context().newPage();
  await desktop.addInitScript(desktopProcess, runtime.token);
  await desktop.goto(runtime.url);
  await desktop.getByRole('application', { name: /^Page on Laptop/ }).click();
  await pressKeys(desktop, 'Control+l');
  const address = () => desktop.evaluate(() => [document.activeElement?.ariaLabel, getSelection()?.toString()]);
  await expect.poll(address).toEqual(['Address', window.page.url()]);
  await desktop.close();

  link.refuse = ({ method }) =>
    method === 'side.pull' ? { code: 'unavailable', message: 'Laptop is offline.' } : undefined;
  await page.getByRole('tabpanel').getByText('Laptop is offline.').waitFor();
  expect(await button('Reload').isDisabled()).toBe(true);
  expect(await button('Open in system browser').isEnabled()).toBe(true);
  link.refuse = () => undefined;
  await picture('Old Foundry').waitFor();
  expect(await button('Reload').isEnabled()).toBe(true);
});

test("an address that is typed here, or given to a chat, opens in the PC's window", async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  let spaces: WorkspaceLayout = {};
  const led: unknown[] = [];
  link.answer = ({ method, params }) => {
    if (method === 'tabs.set') spaces = { ...spaces, ...(params as { spaces: WorkspaceLayout }).spaces };
    if (method === 'side.pull') return { state: { tab: 'web-b', at: 1 } };
    if (method === 'side.nav') led.push((params as { url: string }).url);
    return {
      'tabs.get': { device: 'laptop', websites: true, spaces },
      'tabs.set': { ok: true },
      'side.nav': { ok: true },
    }[method];
  };
  const page = await openPage(runtime, { profile });
  await page.getByRole('button', { name: 'Side pane', exact: true }).click();
  await page.getByRole('combobox', { name: 'Website address' }).fill('example.com/menu');
  await page.keyboard.press('Enter');
  const opened = {
    panel: 'remote',
    device: 'laptop',
    tab: expect.stringMatching(/^web-/),
    url: 'https://example.com/menu',
  };
  await expect.poll(() => spaces.global?.tabs).toMatchObject([opened]);
  expect(led).toEqual([]);

  for (const _time of ['first', 'second']) {
    await page.getByRole('button', { name: 'Browser menu' }).click();
    await page.getByRole('menuitem', { name: 'Share in chat' }).click();
    await page.getByRole('menuitem', { name: 'Manager' }).click();
    await page.getByText('Shared in Manager').first().waitFor();
  }
  await expect.poll(() => spaces[`chat:${chatId}`]?.tabs).toMatchObject([opened]);

  // The PC keeps no more of it than its site.
  const signIn = 'https://example.com/login?code=8213';
  await page.getByRole('button', { name: 'New tab', exact: true }).click();
  await page.getByRole('combobox', { name: 'Website address' }).fill(signIn);
  await page.keyboard.press('Enter');
  await expect.poll(() => led).toEqual([signIn]);
  expect(spaces[`chat:${chatId}`]?.tabs).toHaveLength(1);
});
