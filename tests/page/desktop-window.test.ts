import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { desktopWindow, newProfile, pressKeys } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { button } from './models-page.ts';

test('in the desktop window the page links over its port, and has the PC’s theme and text size keys', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const chat = new ChatPage(page);
  await chat.send('over the port');
  await expect.poll(() => chat.settled()).toEqual(['over the port']);

  const style = (name: string) =>
    page
      .locator('article.human .message-content')
      .evaluate((line, name) => getComputedStyle(line).getPropertyValue(name), name);
  writeFileSync(join(runtime.data, 'theme.css'), ':root { --own: 1; } :root[data-theme=dark] { --own: 2; }');
  await expect.poll(() => style('--own')).toBe('1');
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(() => style('--own')).toBe('2');
  await page.emulateMedia({ colorScheme: 'light' });
  await runtime.call('settings.update', { preferences: { theme: 'dark' } });
  await page.locator('html[data-theme=dark][data-platform=desktop]').waitFor();

  await pressKeys(page, 'Control+=', 'Control+=');
  await page.getByText('Text size 16 px · Ctrl+0 resets').waitFor();
  await page.addInitScript(() => {
    const themes: (string | undefined)[] = [];
    const note = () => themes.push(document.documentElement.dataset.theme);
    new MutationObserver(note).observe(document, { subtree: true, attributeFilter: ['data-theme'] });
    Object.assign(globalThis, { themes });
  });
  await page.reload();
  await expect.poll(() => style('--chat-zoom')).toBe('1.1429');
  expect(await page.evaluate('themes[0]')).toBe('dark');
});

test('a picture that stands elsewhere is loaded when the person presses it', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  // The app serves its window's page with a policy that admits such pictures.
  const profile = await newProfile({ ...desktopWindow, bypassCSP: true });
  const asked: string[] = [];
  await profile.route('https://example.test/*', (route) => {
    asked.push(route.request().url());
    return route.fulfill(asked.length === 1 ? { path: 'app/ui/icon.png' } : { body: 'gone' });
  });
  const body = '![plan](https://example.test/plan.png) ![](https://example.test/gone)';
  await runtime.call('messages.send', { conversationId: chatId, body });
  const page = await profile.newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const line = page.locator('article.human');
  await line.getByRole('link', { name: 'Image' }).waitFor();
  expect(asked).toEqual([]);
  await line.getByRole('link', { name: 'plan' }).press('Enter');
  const plan = line.getByRole('img', { name: 'plan' });
  await expect.poll(() => plan.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  await line.getByRole('link', { name: 'Image' }).click();
  await page.getByText('This picture could not be loaded').waitFor();
  await line.getByRole('link', { name: 'Image' }).waitFor();
});

test('files and folders come from the app’s own choosers', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const file = await runtime.call('files.upload', { name: 'plan.txt', dataBase64: btoa('Plan') });
  const home = runtime.data;
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(
    ({ file, home }) => {
      const homes = [
        { home, name: 'Web Shop', role: 'Works in web-shop' },
        { home, name: 'Print Shop', role: 'Works in print-shop' },
      ];
      Object.assign(globalThis.ostrel!, { files: { pick: async () => [file], pickFolder: async () => homes.shift() } });
    },
    { file, home },
  );
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  await button(page, 'Add').click();
  await page.getByRole('menuitem', { name: 'Files' }).click();
  await page.getByText('plan.txt').waitFor();

  await page.evaluate(() => void (location.hash = '#/team'));
  await button(page, 'Add').click();
  await page.getByRole('menuitem', { name: 'Agent', exact: true }).click();
  await button(page, 'Home folder…').click();
  await page.getByLabel('Name').fill('Mara');
  await button(page, 'Change folder…').click();
  await expect.poll(() => page.getByLabel('Role').inputValue()).toBe('Works in print-shop');
  expect(await page.getByLabel('Name').inputValue()).toBe('Mara');
  await button(page, 'Create').click();
  await expect.poll(() => link.answered).toContain('agents.create');
  expect(link.sent('agents.create')).toMatchObject([{ params: { name: 'Mara', role: 'Works in print-shop', home } }]);
});

test('who looks something up in between types on where they were', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const { field } = new ChatPage(page);
  await field.click();
  await page.keyboard.type('on  day');
  await pressKeys(page, ...Array<string>(4).fill('ArrowLeft'));
  const open = page.locator('dialog[open], .chat-details-panel');
  for (const [keys, letter] of Object.entries({ 'Control+k': 'M', 'Control+n': 'o', 'Control+f': 'n' })) {
    await page.keyboard.press(keys);
    await open.locator('input:focus').waitFor();
    if (letter === 'o') await button(page, 'Cancel').click();
    else await page.keyboard.press('Escape');
    // Whoever types on at once is ahead of the page.
    if (letter !== 'M') await open.waitFor({ state: 'detached' });
    await page.keyboard.type(letter);
    await open.waitFor({ state: 'detached' });
  }
  expect(await field.inputValue()).toBe('on Mon day');
});

test('a link in the window can be copied, and so can text that has no menu of its own', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  await runtime.call('messages.send', { conversationId: chatId, body: 'See https://example.test/plan' });
  const profile = await newProfile({ ...desktopWindow, permissions: ['clipboard-read', 'clipboard-write'] });
  const page = await profile.newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  await page.locator('article.human a').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copy link' }).click();
  await expect.poll(copied).toBe('https://example.test/plan');
  await page.goto(`${runtime.url}/#/settings`);
  await page.getByText('Your name').dblclick({ position: { x: 5, y: 5 } });
  await page.getByText('Your name').click({ button: 'right', position: { x: 5, y: 5 } });
  await page.getByRole('menuitem', { name: 'Copy selection' }).click();
  await expect.poll(copied).toBe('Your');
});
