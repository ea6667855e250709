import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { colleagueToken } from '../support/colleague.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import {
  desktopWindow,
  focusedName,
  newProfile,
  openPage,
  phoneScreen,
  pressKeys,
  screens,
  signInAddress,
} from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { finger, keys, mouse } from './hands.ts';

/** What only the desktop can show. */
const laterTabs = [
  { id: 'web-a', url: 'https://www.example.com/menu', zoom: 90 },
  { id: 'page:Sales', panel: 'page', name: 'Sales' },
  { id: 'remote:other:web-b', panel: 'remote', device: 'other', tab: 'web-b', url: 'https://b.test/', title: 'Venue' },
];

function paneOf(page: Page) {
  const tab = (name: string) => page.getByRole('tab', { name, exact: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const item = (name: string | RegExp) => page.getByRole('menuitem', { name, exact: true });
  /** The strip, with a star at the shown tab. */
  const strip = () =>
    page
      .locator('.pane-tab > [role=tab]')
      .evaluateAll((tabs) => tabs.map((one) => one.ariaLabel + (one.ariaSelected === 'true' ? '*' : '')).join(' '));
  return { tab, button, item, shows: (text: string) => expect.poll(strip).toBe(text) };
}

async function openChat(screen: BrowserContextOptions = desktopWindow, global?: object[], withColleague = true) {
  const runtime = await launchSetUpRuntime();
  const file = join(runtime.data, 'side-tabs.json');
  if (global) writeFileSync(file, JSON.stringify({ version: 2, spaces: { global: { tabs: global } } }));
  const { id: personId } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const agentIds = (await runtime.call('agents.list')).map(({ id }) => id);
  const { id: chatId } = await runtime.call('chats.create', {
    title: 'Launch',
    agentIds,
    people: withColleague ? [personId] : [],
  });
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const stored = () => JSON.parse(readFileSync(file, 'utf8')).spaces;
  return { runtime, agentIds, personId, chatId, page, link, stored, ...paneOf(page) };
}

test('the pane opens with what an agent has put there, and beside an agent with the tabs of that one', async () => {
  const sales = { id: 'page:Sales', panel: 'page', name: 'Sales' };
  const { runtime, agentIds, chatId, page, stored, shows } = await openChat(desktopWindow, [sales], false);
  const [agentId = ''] = agentIds;
  // The person comes to the chat only later.
  await page.evaluate(() => void (location.hash = '#/tasks'));
  await runtime.call('messages.send', { conversationId: chatId, body: '[[tool:browser.show {"where":"chat"}]]' });
  await expect.poll(stored).toHaveProperty([`chat:${chatId}`]);
  await page.evaluate((id) => void (location.hash = `#/chat/${id}`), chatId);
  await page.getByRole('button', { name: 'Side pane' }).getByLabel('New tab').waitFor();
  await page.getByRole('button', { name: 'Side pane' }).click();
  await page.getByRole('tab', { name: 'Sales', selected: false }).waitFor();

  const plan = { id: 'page:Plan', panel: 'page', name: 'Plan' };
  await runtime.call('tabs.set', { spaces: { [`agent:${agentId}`]: { shown: plan.id, tabs: [plan] } } });
  await page.evaluate((id) => void (location.hash = `#/team/${id}`), agentId);
  await shows('Plan* Sales');
});

test.each([mouse, finger, keys])('by $by: tabs open, switch, move, close and come back', async (hand) => {
  const { chatId, page, tab, button, item, shows, stored } = await openChat(hand.screen);
  const { press, hold } = hand;
  await press(button('Side pane'));
  await shows('New tab*');
  await press(button('Notes'));
  await shows('Launch*');
  await press(button('New tab'));
  await press(button('Media'));
  await shows('Launch Media*');

  await (hand === keys ? pressKeys(page, 'ArrowRight') : press(tab('Launch')));
  await shows('Launch* Media');
  if (hand === mouse) await tab('Launch').dragTo(tab('Media'));
  else if (hand === keys) await pressKeys(page, 'Shift+ArrowRight');
  else await hold(tab('Launch')).then(() => press(item('Move right')));
  await shows('Media Launch*');
  if (hand === keys) expect(await focusedName(page)).toBe('Launch');

  await press(button('Close Launch'));
  await shows('Media*');
  await press(button('Browser menu'));
  await press(item('Reopen closed tab'));
  await shows('Media Launch*');
  await press(button('Browser menu'));
  await press(item(/All tabs/));
  await page.getByRole('menuitemradio', { checked: true }).and(page.locator(':focus')).waitFor();
  await press(page.getByRole('menuitemradio', { name: 'Media' }));
  await shows('Media* Launch');
  await hold(tab('Media'));
  await press(item('Close others'));
  const media = { shown: 'media', tabs: [{ id: 'media', panel: 'media' }] };
  await expect.poll(stored).toEqual({ [`chat:${chatId}`]: media });
});

test("two windows and a reload share the layout without sending it back, and leave the desktop's tabs alone", async () => {
  const { runtime, page, link, tab, button, shows, stored } = await openChat(desktopWindow, laterTabs);
  const profile = await newProfile();
  const otherLink = await FaultyLink.into(profile);
  const other = paneOf(await openPage(runtime, { profile }));
  const sets = ({ answered }: FaultyLink) => answered.filter((method) => method === 'tabs.set').length;
  await button('Side pane').click();
  await other.shows('example.com Sales Venue*');

  await other.button('New tab').click();
  await button('New tab').click();
  await button('Media').click();
  await other.shows('example.com Sales Venue New tab Media*');
  await tab('Sales').click();
  await other.shows('example.com Sales* Venue New tab Media');

  // A change elsewhere leaves a new tab in front.
  await other.tab('New tab').click();
  await tab('Media').click({ button: 'middle' });
  await other.shows('example.com Sales Venue New tab*');
  expect(await page.locator('.slots > .ghost').count()).toBe(1);

  const handle = (await page.getByRole('separator', { name: 'Resize workspace' }).boundingBox())!;
  await page.mouse.move(handle.x + 3, 400);
  await page.mouse.down();
  await page.mouse.move(handle.x + 53, 400);
  await page.mouse.up();
  await expect.poll(async () => (await runtime.call('settings.get')).preferences.workspaceWidth).toBe(400);
  expect(await page.locator('.slots > .ghost').count()).toBe(0);

  await page.reload();
  await shows('example.com Sales* Venue');
  expect((await page.locator('#workspace').boundingBox())?.width).toBe(400);
  expect([sets(link), sets(otherLink)]).toEqual([3, 0]);
  expect(stored()).toEqual({ global: { shown: 'page:Sales', tabs: laterTabs } });
});

test('each chat has its own tabs; one opened while the link is down stays, and an edit of the file shows', async () => {
  const { runtime, agentIds, page, link, button, shows, stored, chatId } = await openChat();
  await runtime.call('chats.create', { title: 'Budget', agentIds });
  await page.locator('.chat-title').click();
  await page.locator('.chat-details').getByRole('button', { name: 'Notes' }).click();
  await shows('Launch*');
  await button('Close details').click();
  // An empty pane follows nobody to another screen.
  await page.locator('.sidebar').getByText('Budget').click();
  await page.getByRole('region', { name: 'Workspace' }).waitFor({ state: 'detached' });
  await page.locator('.sidebar').getByText('Launch').first().click();
  await shows('Launch*');

  await button('New tab').click();
  await link.cut();
  await page
    .getByText(/connect/i)
    .first()
    .waitFor();
  await button('Media').click();
  link.mend();
  await expect.poll(() => stored()[`chat:${chatId}`].shown).toBe('media');
  await shows('Launch Media*');

  writeFileSync(
    join(runtime.data, 'side-tabs.json'),
    JSON.stringify({ spaces: { [`chat:${chatId}`]: { tabs: [laterTabs[1]] } } }),
  );
  await shows('Sales*');
});

test('a broken file closes no tab, and a tab that the PC did not take outlasts its mending', async () => {
  const { runtime, page, button, shows, stored } = await openChat(desktopWindow, [laterTabs[1]!]);
  const write = (text: string) => writeFileSync(join(runtime.data, 'side-tabs.json'), text);
  await button('Side pane').click();
  await shows('Sales*');
  write('{"spaces": {');
  await button('New tab').click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'Tasks' }).click();
  await page.getByText('The PC did not take that tab change').waitFor();
  await shows('Sales Tasks*');

  write(JSON.stringify({ spaces: { global: { tabs: laterTabs.slice(1) } } }));
  await shows('Sales Venue Tasks*');
  await expect.poll(() => stored().global.shown).toBe('tasks');
});

test('a file with a flood of tabs, or with a title that turns its letters round, shows as a usable strip', async () => {
  const names = [...Array(50_000).keys(), 'x'.repeat(100_000), 'bill\u202Efdp.exe'];
  const flood = names.map((name) => ({ id: `page:${name}`, panel: 'page', name: `${name}` }));
  const { page, tab, button } = await openChat(desktopWindow, flood);
  await button('Side pane').click();
  await tab('billfdp.exe').waitFor();
  await tab(`${'x'.repeat(299)}…`).waitFor();
  expect(await page.locator('.pane-tab').count()).toBe(500);
});

test('a closed file that the person chose to see once is not stored again when an agent shows its tab', async () => {
  const path = join(tempFolder(), 'chart.png');
  writeFileSync(path, sample('picture.png'));
  const tabs = [laterTabs[1]!, { id: `media:${path}`, panel: 'media', path }];
  const { runtime, page, button, shows } = await openChat(desktopWindow, tabs);
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  await button('Side pane').click();
  await button('Show').click();
  await page.getByRole('img', { name: 'chart.png' }).waitFor();

  await runtime.call('tabs.set', { spaces: { global: { tabs, shown: 'page:Sales' } } });
  await shows('Sales* chart.png');
  await runtime.call('tabs.set', { spaces: { global: { tabs, shown: `media:${path}` } } });
  await page.getByText(`Agents may not read ${path}.`).waitFor();
});

test("a member's tabs stay in their browser, and the owner's are not theirs to see", async () => {
  const { runtime, personId, chatId, stored } = await openChat(desktopWindow, laterTabs);
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const address = signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${chatId}`);
  const [page, second] = [await profile.newPage(), await profile.newPage()];
  for (const window of [page, second]) {
    await window.goto(address);
    await paneOf(window).button('Side pane').click();
    await paneOf(window).shows('New tab*');
  }
  const { button, shows } = paneOf(page);
  expect(await button('Files').count()).toBe(0);
  await button('Notes').click();
  await paneOf(second).shows('Launch*');
  await runtime.call('pane.open', { person: personId, entry: { id: 'page:Plan', panel: 'page', name: 'Plan' } });
  await shows('Launch* Plan');
  await page.reload();
  await button('Side pane').click();
  await shows('Launch Plan*');
  expect(link.refusedByRuntime).toEqual([]);
  expect(stored().global.tabs).toEqual(laterTabs);
});

test("a chat's notes take the first words, and are left behind with their chat", async () => {
  const { runtime, chatId, agentIds, personId, page, button, shows } = await openChat();
  const notes = async (conversationId: string) => (await runtime.call('notes.get', { conversationId })).text;
  const other = (await runtime.call('chats.create', { title: 'Menu', agentIds, people: [personId] })).id;
  const field = page.getByRole('textbox', { name: 'Notes' });
  await button('Side pane').click();
  await button('Notes').click();
  await shows('Launch*');
  await expect.poll(() => focusedName(page)).toBe('Notes');
  await page.keyboard.type('Ask the Dock');
  await expect.poll(() => notes(chatId)).toBe('Ask the Dock');

  await page.evaluate((id) => void (location.hash = `#/chat/${id}`), other);
  await shows('');
  await mouse.press(button('Side pane'));
  await mouse.press(button('Notes'));
  await shows('Menu*');
  await expect.poll(() => focusedName(page)).toBe('Notes');
  expect(await field.inputValue()).toBe('');
  await page.keyboard.type('Soup');
  await expect.poll(() => notes(other)).toBe('Soup');
  expect(await notes(chatId)).toBe('Ask the Dock');

  // Kept beside every chat, they say whose they are.
  await page.getByRole('tab', { name: 'Menu' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Keep beside every chat' }).click();
  await page.evaluate((id) => void (location.hash = `#/chat/${id}`), chatId);
  await page.getByRole('tab', { name: 'Menu' }).click();
  await page.getByText('Notes of “Menu” · Updated by').waitFor();
});

test('in the desktop window the keys of a browser work the tabs, and the path field leads elsewhere', async () => {
  const pages = Array.from({ length: 9 }, (_, n) => ({ id: `page:${n}`, panel: 'page', name: `${n}` }));
  const { runtime, stored } = await openChat(desktopWindow, pages);
  await runtime.call('settings.update', { preferences: { workspaceWidth: 361 } });
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(runtime.url);
  const { tab, button, shows } = paneOf(page);
  await button('Side pane').click();
  await tab('8').waitFor();
  await expect.poll(() => page.locator('.slots').evaluate(({ scrollLeft }) => scrollLeft)).toBeGreaterThan(100);
  await tab('8').click();
  await pressKeys(page, 'Control+2', 'Control+w', 'Control+Tab', 'Delete', 'Control+Shift+T');
  await shows('0 2 3* 4 5 6 7 8');
  await pressKeys(page, 'Control+t');
  expect(await focusedName(page)).toBe('Website address');

  await button('Files').click();
  await page.getByRole('button', { name: /^Path / }).waitFor();
  await pressKeys(page, 'Control+l');
  const path = join(runtime.data, 'settings.json');
  await page.keyboard.type(`${path}\n`);
  await shows('0 2 3 4 5 6 7 8 settings.json*');
  await expect.poll(() => stored().global.tabs.at(-1)).toEqual({ id: `file:${path}`, panel: 'file', path });
});

test('in a narrow window the pane and the sidebar take turns, and the composer stays free', async () => {
  const { page, button, shows } = await openChat({ viewport: { width: 800, height: 700 } });
  await button('Side pane').click();
  await shows('New tab*');
  await page.getByRole('textbox', { name: /^Message/ }).fill('Hello');
  await button('Send').click();
  await button('Show sidebar').click();
  await page.getByRole('region', { name: 'Workspace' }).waitFor({ state: 'detached' });
  await page.locator('.chat-title').click();
  await page.getByRole('complementary', { name: 'Sidebar' }).waitFor({ state: 'detached' });
  await button('Show sidebar').click();
  await page.getByRole('complementary', { name: 'Sidebar' }).waitFor();
});

test('the echo of an earlier change does not undo a later one', async () => {
  const { page, link, tab, button, shows, stored } = await openChat(desktopWindow, laterTabs);
  await button('Side pane').click();
  await tab('Sales').waitFor();
  const shownSince = await page.locator('.slots').evaluateHandle((slots) => {
    const shown = new Set<unknown>();
    const note = () => shown.add(slots.querySelector('[aria-selected=true]')?.ariaLabel);
    new MutationObserver(note).observe(slots, { subtree: true, attributeFilter: ['aria-selected'] });
    for (const one of [...slots.querySelectorAll<HTMLElement>('[role=tab]')].slice(0, 2)) one.click();
    return shown;
  });
  await expect.poll(() => link.answered.filter((method) => method === 'tabs.get')).toHaveLength(2);
  await shows('example.com Sales* Venue');
  expect(await shownSince.evaluate((shown) => [...shown])).toEqual(['Sales']);
  expect(stored().global.shown).toBe('page:Sales');
});

test.each(screens)('the pane is accessible: $name', async ({ screen }) => {
  const { page, button, item, shows } = await openChat(screen, laterTabs);
  const check = async () => {
    expect(await seriousProblems(page)).toEqual([]);
    if (screen.isMobile) expect(await smallTouchTargets(page, '.workspace-pane')).toEqual([]);
  };
  await button('Side pane').click();
  await shows('example.com Sales Venue*');
  await button('New tab').click();
  await page.getByLabel('Website address').fill('ftp://example.com');
  await button('Go to website').click();
  await page.getByText('Use an HTTP or HTTPS address without credentials.').waitFor();
  await check();

  await page.getByRole('tab', { name: 'New tab' }).click({ button: 'middle' });
  await shows('example.com Sales Venue*');
  await button('Browser menu').click();
  if (!screen.isMobile) {
    await item('Full view').click();
    await page.getByRole('main').waitFor({ state: 'hidden' });
    await button('Browser menu').click();
  }
  await item(/All tabs/).click();
  await check();
});

test.each([desktopWindow, phoneScreen])(
  'a tab that an agent opens beside the closed pane marks it until it is seen',
  async (screen) => {
    const { runtime, chatId, page, link, tab, button } = await openChat(screen, [{ id: 'media', panel: 'media' }]);
    const toWorkspace = screen === phoneScreen ? '/chats' : `/chat/${chatId}`;
    await page.evaluate((route) => void (location.hash = route), toWorkspace);
    const mark = button('Side pane').locator('.badge');
    await expect.poll(() => link.answered).toContain('tabs.get');
    expect(await mark.count()).toBe(0);
    const command = `ot call pane.open '{"entry":{"id":"tasks","panel":"tasks"}}'`;
    const body = `[[tool:shell.exec ${JSON.stringify({ command })}]]`;
    await runtime.call('messages.send', { conversationId: chatId, body });
    await mark.waitFor();
    await button('Side pane').click();
    await tab('Tasks').waitFor();
    await expect.poll(() => mark.count()).toBe(0);
  },
);
