import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import {
  focusedName,
  newProfile,
  openPage,
  ownKey,
  phoneScreen,
  pressKeys,
  screens,
  signInAddress,
} from './browser.ts';
import { openFirstChat } from './chat-page.ts';

test.each(screens)('chat, list and palette can be read and hit: $name', async ({ screen }) => {
  const { page, chat } = await openFirstChat({ screen });
  await chat.send('Hello');
  if (screen.hasTouch) await page.getByRole('button', { name: 'Send' }).tap();
  await expect.poll(() => chat.settled()).toEqual(['Hello']);
  expect(await seriousProblems(page)).toEqual([]);

  if (screen.hasTouch) {
    await page.getByRole('button', { name: 'Back' }).tap();
    await page.locator('.chat-row').first().waitFor();
    expect([...(await seriousProblems(page)), ...(await smallTouchTargets(page))]).toEqual([]);
  }
  await pressKeys(page, 'Control+k');
  expect(await seriousProblems(page)).toEqual([]);
});

test('by keyboard: the palette finds a chat and the help, and the sidebar keeps its width', async () => {
  const { runtime, page, chat } = await openFirstChat();
  const { id } = await runtime.call('chats.create', { title: 'February books', agentIds: [] });
  await page.getByText('February books').waitFor();
  await chat.field.focus();
  await pressKeys(page, 'Control+k', 'f', 'b', 'o', 'o', 'Enter');
  expect([page.url().split('#')[1], await focusedName(page)]).toEqual([`/chat/${id}`, 'Message February books']);

  await pressKeys(page, 'Control+k', 'k', 'e', 'y', 'Enter');
  await page.getByRole('dialog', { name: 'Keyboard shortcuts' }).getByText('Ctrl+B').waitFor();
  await pressKeys(page, 'Escape');
  expect(await focusedName(page)).toBe('Message February books');

  const preferences = async () => (await runtime.call('settings.get')).preferences;
  await page.getByRole('separator', { name: 'Resize sidebar' }).focus();
  await pressKeys(page, 'Shift+ArrowRight');
  await expect.poll(preferences).toMatchObject({ sidebarWidth: 320 });
  await page.getByRole('separator', { name: 'Resize sidebar' }).dragTo(page.locator('main'));
  await pressKeys(page, 'Control+b');
  await expect.poll(preferences).toMatchObject({ sidebarWidth: 420, sidebarOpen: false });
});

test('the palette finds the words of tasks and messages, and leads to them', async () => {
  const { runtime, page, link, chatId } = await openFirstChat();
  await runtime.call('messages.send', { conversationId: chatId, body: 'The saffron is in the upper drawer.' });
  const task = await runtime.call('tasks.create', { title: 'Buy milk', notes: 'and saffron', to: 'me' });
  await pressKeys(page, 'Control+k');
  await page.keyboard.type('saffron');
  const results = page.getByRole('listbox', { name: 'Results' });
  await results.getByRole('option', { name: /^The saffron/ }).waitFor();
  await results.getByRole('option', { name: 'Buy milk' }).click();
  await expect.poll(() => page.url()).toContain(task.id);

  const note = { id: 'drawers', title: 'Our upper drawer', snippet: '', scope: 'company' };
  let find = () => {};
  const found = new Promise<object[]>((resolve) => (find = () => resolve([note])));
  link.answer = ({ method }) => (method === 'knowledge.search' ? found : undefined);
  await pressKeys(page, 'Control+k');
  await page.keyboard.type('upper drawer');
  await results.getByRole('option', { name: /is in the/, selected: true }).waitFor();
  find();
  await results.getByRole('option', { name: note.title }).waitFor();
  await pressKeys(page, 'Enter');
  await expect.poll(() => page.url(), { message: 'what was chosen first' }).toContain(chatId);

  link.answer = () => undefined;
  link.refuse = ({ method }) =>
    method === 'chats.search' ? { code: 'internal', message: 'The disk is full.' } : undefined;
  await pressKeys(page, 'Control+k');
  await page.keyboard.type('zzyx');
  await page.getByText('The disk is full.').waitFor();
  link.refuse = () => undefined;
  await page.keyboard.type('y');
  await page.getByText('No results').waitFor();
});

test('a stop of all work stands above the toasts until it is lifted, and an older word does not lift it', async () => {
  const { page, link } = await openFirstChat();
  const notices = () => page.locator('[data-notice] > span').allTextContents();
  const failure = 'Agent work was not resumed · Not now.';
  const at = Date.now() + 60_000;
  link.refuse = ({ method }) => (method === 'work.resume' ? { code: 'forbidden', message: 'Not now.' } : undefined);
  link.push('work.state', { stopped: true, at, stoppedFrom: 'Phone' });
  link.push('work.state', { stopped: false, at: at - 1 });
  await page.getByRole('button', { name: 'Resume' }).click();
  await expect.poll(notices).toEqual(['Agent work stopped from Phone', failure]);

  await page.getByRole('button', { name: 'Dismiss' }).click();
  const calls = ['Laptop', 'Tower', 'Tablet'].map((device) => ({
    callId: device,
    conversationId: device,
    state: 'running',
    device,
  }));
  link.push('calls.live', { calls });
  await expect.poll(notices).toContain('Call on Tower');
  await page.getByRole('button', { name: 'Resume' }).click();
  await expect.poll(notices, { message: 'beside all that stands' }).toContain(failure);
  link.push('calls.live', { calls: [] });

  link.push('work.state', { stopped: true, at, unreached: ['Laptop', 'Tower'] });
  await expect.poll(notices).toContain('Agent work stopped. Not reached yet: Laptop, Tower');
  link.push('work.state', { stopped: false, at: at + 1 });
  await page.getByRole('button', { name: 'Dismiss' }).click();
  await expect.poll(notices).toEqual([]);

  link.push('work.state', { stopped: true, at: at + 2, removed: true });
  await expect.poll(notices).toEqual([expect.stringMatching(/^This PC was removed from the company/)]);
  expect(await page.getByRole('button', { name: 'Resume' }).count()).toBe(0);
});

test('the back button of a phone closes what is open before it leaves the chat', async () => {
  const { page } = await openFirstChat({ screen: phoneScreen });
  await pressKeys(page, 'Control+k');
  await page.getByRole('dialog').waitFor();
  await page.evaluate('tamselBack()');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(page.url()).toContain('#/chat/');
  await page.evaluate('tamselBack()');
  expect(page.url()).toMatch(/#\/chats$/);
});

test('a wrong token in an address never replaces the good one, even where the runtime does not get to answer', async () => {
  const runtime = await launchRuntime();
  const profile = await newProfile();
  const page = await openPage(runtime, { route: '/chats', profile });
  await page.locator('.chat-row').first().waitFor();
  const own = await ownKey(page);

  const popUp = await profile.newPage();
  await popUp.routeWebSocket(/\/ws$/, () => {});
  await popUp.goto(signInAddress({ url: runtime.url, token: 'wrong' }));
  await popUp.waitForURL((url) => !url.hash.includes('token'));
  await popUp.close();
  await page.goto(signInAddress({ url: runtime.url, token: 'wrong too' }, '/chats'));
  expect(await ownKey(page)).toBe(own);
  await page.reload();
  await page.locator('.chat-row').first().waitFor();
});

test('the script of the first screen is under 300 KB', async () => {
  const { url } = await launchRuntime();
  const scripts = (await (await fetch(url)).text()).match(/\/[\w/-]+\.js/g) ?? [];
  const sizes = await Promise.all(
    scripts.map(async (path) => (await (await fetch(url + path)).arrayBuffer()).byteLength),
  );
  expect(sizes.reduce((sum, size) => sum + size)).toBeLessThan(300 * 1024);
});

test('a dialog whose code cannot be fetched says so', async () => {
  const { page, profile } = await openFirstChat();
  await page.waitForLoadState('networkidle');
  await profile.route('**/chunks/*', (request) => request.abort());
  await page.getByRole('button', { name: 'New chat' }).click();
  await page.locator('[data-notice]', { hasText: "Couldn't display this part." }).waitFor();
});
