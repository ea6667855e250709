import { cpSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { distDir } from '../../scripts/folders.ts';
import { launchRuntime } from '../support/runtime.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { desktopWindow, newProfile, openPage, signInAddress } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, storedBodies } from './chat-page.ts';
import { pushesInto } from './deliver-push.ts';

const withWorker = { ...desktopWindow, serviceWorkers: 'allow' } as const;
const cacheNames = (page: Page) => page.evaluate(() => caches.keys());

/** The built pages as the next release would have them: the main script and the cache have other names. */
function nextBuild(): string {
  const ui = join(tempFolder(), 'ui');
  cpSync(join(distDir, 'ui'), ui, { recursive: true });
  const [script = ''] = readFileSync(join(ui, 'index.html'), 'utf8').match(/main-\w+\.js/) ?? [];
  renameSync(join(ui, script), join(ui, 'main-NEXTNEXT.js'));
  for (const file of [join(ui, 'index.html'), join(ui, 'sw.js')]) {
    const text = readFileSync(file, 'utf8').replaceAll(script, 'main-NEXTNEXT.js');
    writeFileSync(file, text.replace(/tag:"\w{12}"/, 'tag:"next"'));
  }
  return ui;
}

test('a new build takes the place of the old one, and the waiting line and the draft pass over to it', async () => {
  const runtime = await launchRuntime();
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile(withWorker) });
  const chat = new ChatPage(page);
  await chat.loaded();
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await runtime.stop('SIGKILL');
  expect(await page.locator('[data-notice=new-build]').count()).toBe(0);
  await chat.send('during the update');
  await chat.field.fill('a draft');

  const updated = await launchRuntime({ data: runtime.data, port: runtime.port, ui: nextBuild() });
  await page.goto(signInAddress(updated, `/chat/${chatId}`));
  await expect.poll(() => cacheNames(page)).toEqual(['ostrel-shell-next']);
  await expect.poll(() => chat.settled()).toEqual(['during the update']);
  expect(await storedBodies(updated, chatId)).toEqual(['during the update']);

  // The address differs only in its token, so the page is still the old build's.
  const offer = page.locator('[data-notice=new-build]');
  await offer.waitFor();
  await updated.stop('SIGKILL');
  await Promise.all([page.waitForEvent('load'), offer.getByRole('button', { name: 'Reload' }).click()]);
  await expect.poll(() => chat.settled()).toEqual(['during the update']);
  expect(await chat.field.inputValue()).toBe('a draft');
  expect(await page.locator('script[type=module]').getAttribute('src')).toBe('/main-NEXTNEXT.js');
});

test('on a line that takes requests and never answers, the app opens with its draft', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile(withWorker) });
  const chat = new ChatPage(page);
  await chat.loaded();
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await chat.field.fill('a draft');
  runtime.child.kill('SIGSTOP');
  await page.reload({ timeout: 20_000 });
  await expect.poll(() => chat.field.inputValue()).toBe('a draft');
});

test('pushes of one chat make one notice that counts them once each, until it is cleared', async () => {
  const runtime = await launchRuntime();
  const profile = await newProfile({ ...withWorker, permissions: ['notifications'] });
  const page = await openPage(runtime, { profile });
  const deliver = await pushesInto(page);
  const push = (notice: object) => deliver(JSON.stringify(notice));
  // A browser without a screen shows no notices, so the worker gets a tray of its own.
  const [worker] = profile.serviceWorkers();
  await worker!.evaluate(`
    self.shown = new Set();
    registration.showNotification = async (title, options) => {
      const notice = { ...options, close: () => shown.delete(notice) };
      shown.add(notice);
    };
    registration.getNotifications = async ({ tag } = {}) => [...shown].filter((one) => !tag || one.tag === tag);`);
  const shown = () => worker!.evaluate('[...shown].map(({ data }) => data)');

  for (const id of ['a', 'b', 'a', 'c']) await push({ tag: 'chat:1', id });
  await expect.poll(shown).toEqual([{ url: '/', id: 'c', count: 3, ids: ['a', 'b', 'c'] }]);
  await push({ clear: 'chat:1' });
  await expect.poll(shown).toEqual([]);
});

test('the notice of a chat goes when the chat has been read, and that of an unread one stays', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  await runtime.call('messages.send', { conversationId: chatId, body: 'hello' });
  await expect.poll(async () => (await runtime.call('chats.get', { id: chatId })).unread).toBeGreaterThan(0);
  const profile = await newProfile(withWorker);
  await profile.addInitScript(`
    self.shown = new Set(['chat:${chatId}', 'call:1', 'todo:1']);
    if (isSecureContext) ServiceWorkerRegistration.prototype.getNotifications = async () =>
      [...shown].map((tag) => ({ tag, close: () => shown.delete(tag) }));`);
  const page = await openPage(runtime, { route: '/chats', profile });
  await expect.poll(() => page.evaluate('[...shown]')).toEqual([`chat:${chatId}`, 'todo:1']);
  await page.evaluate((id) => (location.hash = `/chat/${id}`), chatId);
  await expect.poll(() => page.evaluate('[...shown]')).toEqual(['todo:1']);
});
