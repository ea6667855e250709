import type { BrowserContextOptions, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { WebTabCommand } from '../../common/desktop/web-tab-record.ts';
import { seriousProblems } from './accessibility.ts';
import { desktopWindow, newProfile } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { commandsOf, playWindowBrowser } from './window-browser.ts';

const menus = 'https://greentable.example/menus';

/** The chat of the first agent in the desktop's window, with its side pane open. */
async function openWindow(screen: BrowserContextOptions = desktopWindow) {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  const page = await (await newProfile(screen)).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await playWindowBrowser(page);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Side pane').click();
  const chat = new ChatPage(page);
  return { runtime, chatId, agentId, page, chat, button, ...handsOf(page) };
}

function handsOf(page: Page) {
  const website = page.locator('.played-website');
  return {
    website,
    async goTo(address: string): Promise<string> {
      await page.getByRole('combobox', { name: 'Website address' }).fill(address);
      await page.keyboard.press('Enter');
      await website.getByText(address).waitFor();
      return (await website.getAttribute('id')) ?? '';
    },
    async choose(name: string | RegExp): Promise<void> {
      await page.getByRole('button', { name: 'Browser menu' }).click();
      await page.getByRole('menuitem', { name }).click();
    },
    /** What it was told since the last call, without where it stands. */
    async told(...actions: WebTabCommand['action'][]): Promise<object[]> {
      // In one go, or what comes in between is lost.
      const commands = await page.evaluate(() => websites.commands.splice(0));
      return commands.filter(({ action }) => actions.includes(action));
    },
  };
}

test('a website fills its place, and leaves its picture there while anything of the app lies over it', async () => {
  const { page, button, website, goTo, choose } = await openWindow();
  const id = await goTo(menus);
  const bounds = () => website.evaluate((sheet) => JSON.stringify(sheet.getBoundingClientRect()));
  const place = page.locator('.window-website > .place');
  const before = await bounds();
  expect(await place.evaluate((one) => JSON.stringify(one.getBoundingClientRect()))).toBe(before);

  const comesBack = async () => {
    await website.waitFor({ state: 'detached' });
    await place.locator('img').waitFor();
    await page.keyboard.press('Escape');
    await website.waitFor();
    expect(await bounds()).toBe(before);
  };
  await button('Browser menu').click();
  await comesBack();
  await page.keyboard.press('Control+k');
  await comesBack();
  await page.getByRole('tab', { name: 'greentable.example' }).click({ button: 'right' });
  await comesBack();

  await choose('Full view');
  await expect.poll(bounds).not.toBe(before);
  await page.evaluate(() => websites.saved({ file: 0, name: 'menu.pdf', state: 'saved' }));
  await page.getByText('Saved to Downloads · menu.pdf').waitFor();
  // Nobody's work stops for a notice that passes.
  const cut = async () => (await commandsOf(page)).findLast((command) => command.action === 'show')?.bounds.cut;
  await expect.poll(cut).toBeGreaterThan(10);
  await button('Dismiss').click();
  await expect.poll(cut).toBeUndefined();
  expect((await commandsOf(page)).at(-1)).toMatchObject({ action: 'show' });
  await button('New tab').click();
  await website.waitFor({ state: 'detached' });
  await goTo('https://oldfoundry.example/');
  await page.getByRole('tab', { name: 'greentable.example' }).click();
  await website.getByText(menus).waitFor();
  expect(await page.evaluate(() => websites.flashes)).toBe(0);

  await expect.poll(() => website.count()).toBe(1);
  await page.evaluate((id) => websites.change(id, { error: 'This page could not be loaded.' }), id);
  await page.getByText('This page could not be loaded.').waitFor();
  await website.waitFor({ state: 'detached' });
});

test('a menu that is gone before the website made way for it gives the keys back', async () => {
  const { page, button, goTo, told } = await openWindow();
  await page.evaluate(() => {
    websites.camera = new Promise(() => {});
  });
  const id = await goTo(menus);
  await told();
  await button('Browser menu').click();
  await page.getByRole('menuitem').first().waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => told('show', 'hide')).toMatchObject([{ action: 'show', id }]);
});

test('the toolbar, the menu and the keys work the website', async () => {
  const { page, button, goTo, choose, told } = await openWindow();
  await page.evaluate((url) => {
    websites.history = [{ url, title: 'Green Table', at: Date.now(), visits: 3 }];
  }, menus);
  const field = page.getByRole('combobox', { name: 'Website address' });
  await field.fill('gre');
  expect(await page.getByRole('option').allTextContents()).toEqual([
    'Green Tablegreentable.example/menus',
    'greGoogle search',
  ]);
  expect(await seriousProblems(page)).toEqual([]);
  await page.keyboard.press('Enter');
  await page.locator('.played-website').getByText(menus).waitFor();
  const id = (await page.locator('.played-website').getAttribute('id')) ?? '';
  expect(await told('open')).toEqual([{ action: 'open', id, url: menus, space: 'global' }]);

  await page.evaluate((id) => websites.change(id, { back: true, zoom: 110, find: { matches: 7, active: 2 } }), id);
  await button('Back').click();
  await choose(/^Zoom in/);
  await choose('Actual size');
  await choose('Mute tab');
  expect(await told('back', 'zoom', 'mute')).toEqual([
    { action: 'back', id },
    { action: 'zoom', id, step: 1 },
    { action: 'zoom', id, step: 0 },
    { action: 'mute', id },
  ]);
  await page.evaluate((id) => websites.change(id, { refusedSite: 'greentable.example' }), id);
  await button('Allow more').click();
  expect(await told('allow-downloads')).toEqual([{ action: 'allow-downloads', id }]);

  await page.evaluate((id) => websites.press({ id, action: 'find' }), id);
  await page.keyboard.type('soup');
  await page.getByText('2/7').waitFor();
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.press('Escape');
  const search = { action: 'find', id, text: 'soup' };
  expect((await told('find', 'find-stop', 'focus')).slice(-4)).toEqual([
    search,
    { ...search, next: true, forward: false },
    { action: 'focus', id },
    { action: 'find-stop', id },
  ]);

  await page.evaluate((id) => websites.press({ id, action: 'address' }), id);
  await field.fill(menus);
  await page.keyboard.press('Enter');
  const sent = async () => (await commandsOf(page)).map(({ action }) => action);
  await expect
    .poll(async () => (await sent()).filter((action) => /open|focus/.test(action)))
    .toEqual(['open', 'focus']);

  await page.evaluate((id) => websites.press({ id, action: 'history' }), id);
  await page.getByRole('textbox', { name: 'Search history' }).or(page.getByLabel('Search history')).fill('Green');
  await page
    .getByRole('navigation', { name: 'Pages you visited' })
    .getByRole('button')
    .click({ modifiers: ['Control'] });
  await page.getByRole('tab', { name: 'greentable.example' }).waitFor();

  await button('Close greentable.example').click();
  await choose(/^Reopen closed tab/);
  expect(await told('close', 'reopen')).toEqual([
    { action: 'close', id },
    { action: 'reopen', space: 'global' },
  ]);

  await button('New tab').click();
  await field.fill('g');
  await page.getByRole('option').first().waitFor();
  await page.evaluate(() => {
    globalThis.ostrel!.workspaceBrowser!.history = () => new Promise(() => {});
  });
  await goTo('https://oldfoundry.example/');
});

test('what the person points at goes into the message: the page, a part of it, and one of its elements', async () => {
  const { page, chat, goTo, choose, button } = await openWindow();
  const id = await goTo(menus);
  await chat.field.fill('Is this enough?');
  await choose(/^Share in chat/);
  await page.getByRole('menuitem', { name: 'Add page to message' }).click();
  await page.getByText('greentable.example.jpg').waitFor();
  await expect.poll(() => chat.field.inputValue()).toBe(`Is this enough?\n${menus} `);

  await choose('Mark a region');
  const picture = (await page.getByAltText('What the region is marked on').boundingBox())!;
  await page.mouse.move(picture.x + 20, picture.y + 20);
  await page.mouse.down();
  await page.mouse.move(picture.x + 120, picture.y + 90);
  await page.mouse.up();
  await button('Add to message').click();
  await page.getByText('greentable.example-region.png').waitFor();

  await chat.field.fill('Look at');
  const box = { x: 40, y: 300, width: 233, height: 174 };
  const pick = { tab: id, url: menus, selector: '#standing', tag: 'section', text: 'Standing', box, styles: {} };
  await page.evaluate((key) => websites.press(key), { id, action: 'pick', pick });
  await expect
    .poll(() => chat.field.inputValue())
    .toBe(
      `Look at\nPinned on greentable.example/menus (tab ${id}):\n` +
        'section · page text "Standing" · #standing\n233×174 at 40,300 ',
    );
});
