import type { BrowserContext, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { seriousProblems } from './accessibility.ts';
import { desktopWindow, newProfile, openPage, phoneScreen, signInAddress } from './browser.ts';
import { ChatPage, firstChat, openFirstChat, storedBodies } from './chat-page.ts';

const withWorker = { ...desktopWindow, serviceWorkers: 'allow' } as const;

/** A chat with one stored line, in a browser whose worker has taken over. */
async function installedApp() {
  const runtime = await launchRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const profile = await newProfile(withWorker);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const chat = new ChatPage(page);
  await chat.send('before');
  await expect.poll(() => chat.settled()).toEqual(['before']);
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  return { runtime, chatId, profile, page, chat };
}

/** All that the origin keeps, as one text. */
function kept(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
    const database = await done(indexedDB.open('ostrel-pwa'));
    const values = await done(database.transaction('kv').objectStore('kv').getAll());
    database.close();
    return JSON.stringify([values, localStorage]);
  });
}

async function newTab(profile: BrowserContext, address: string): Promise<ChatPage> {
  const page = await profile.newPage();
  await page.goto(address);
  return new ChatPage(page);
}

test('with the PC off the app opens as it was left, and what is written then arrives once', async () => {
  const { runtime, chatId, profile, page, chat } = await installedApp();
  await chat.send('just before closing');
  await expect.poll(() => chat.settled()).toHaveLength(2);
  await chat.field.fill('half a thought');
  const address = page.url();
  await page.goto(`${runtime.url}/icon.png`);
  await page.close();
  await runtime.stop('SIGKILL');

  const offline = await newTab(profile, address);
  await expect.poll(() => offline.settled()).toEqual(['before', 'just before closing']);
  await expect.poll(() => offline.field.inputValue()).toBe('half a thought');
  await offline.page.getByText(/not reachable · reconnecting by itself · as of /).waitFor();
  await offline.field.press('Enter');
  await offline.page.reload();
  await expect.poll(() => offline.texts('.waiting')).toEqual(['half a thought']);
  expect(await offline.field.inputValue()).toBe('');

  const again = await launchRuntime({ data: runtime.data, port: runtime.port });
  await offline.page.goto(signInAddress(again, `/chat/${chatId}`));
  const lines = ['before', 'just before closing', 'half a thought'];
  await expect.poll(() => offline.settled()).toEqual(lines);
  expect(await storedBodies(again, chatId)).toEqual(lines);
  await expect.poll(async () => (await again.call('ui.state')).drafts).toEqual({});
});

test('another company at the same address gets nothing of the first, from any tab', async () => {
  const { runtime, profile, page, chat } = await installedApp();
  const second = await newTab(profile, page.url());
  await second.loaded();
  await runtime.stop('SIGKILL');
  await chat.send('private line');
  await second.field.fill('private draft');
  await page.evaluate(() => localStorage.setItem('ot.draft.form', '"private answer"'));
  for (const tab of [page, second.page])
    await tab.evaluate(() => sessionStorage.setItem('ot.typed.text.from-you:1.1.1', '{"text":"private","base":""}'));
  await expect.poll(() => kept(page)).toMatch(/before.*private draft/s);

  const other = await launchRuntime({ port: runtime.port });
  const reloads = [page, second.page].map((tab) => tab.waitForEvent('load'));
  await page.goto(signInAddress(other));
  await Promise.all(reloads);
  for (const tab of [page, second.page]) await tab.getByText('Welcome to Tamsel').waitFor();
  expect(await kept(page)).not.toMatch(/private (line|draft|answer)|"before"/);
  for (const tab of [page, second.page])
    expect(await tab.evaluate(() => JSON.stringify(sessionStorage))).not.toContain('private');
  expect(await storedBodies(other, (await firstChat(other)).chatId)).toEqual([]);
  expect((await other.call('ui.state')).drafts).toEqual({});
});

test.each([
  { refused: false, stored: ['one', 'two'], returned: '' },
  { refused: true, stored: [], returned: 'one\n\ntwo' },
])('lines waiting in two tabs are each handled once (refused: $refused)', async ({ refused, stored, returned }) => {
  const { runtime, chatId, profile, link, page, chat } = await openFirstChat({ paused: true });
  const second = await newTab(profile, page.url());
  await second.loaded();
  await link.cut();
  await chat.send('one');
  await second.send('two');
  await expect.poll(() => kept(page)).not.toContain('ot.unwritten');
  link.refuse = ({ method }) =>
    refused && method === 'messages.send' ? { code: 'forbidden', message: 'No.' } : undefined;
  link.mend();

  for (const tab of [chat, second]) await expect.poll(() => tab.texts('.human')).toEqual(stored);
  for (const tab of [chat, second]) await expect.poll(() => tab.settled()).toEqual(stored);
  expect(link.sent('messages.send')).toHaveLength(2);
  expect(await storedBodies(runtime, chatId)).toEqual(stored);
  for (const tab of [chat, second]) await expect.poll(() => tab.field.inputValue()).toBe(returned);
});

test('a refused line that another tab got back is no rest of what this one had sent', async () => {
  const { chatId, profile, link, page, chat } = await openFirstChat({ paused: true });
  const second = await newTab(profile, page.url());
  await second.loaded();
  await link.cut();
  await chat.send('one');
  // So the other tab delivers it.
  await page.evaluate(() => {
    const request = navigator.locks.request.bind(navigator.locks) as (...given: unknown[]) => Promise<unknown>;
    const others = (name: string, ...more: unknown[]) =>
      name === 'ot.outbox.chat:' ? new Promise(() => {}) : request(name, ...more);
    Object.assign(navigator.locks, { request: others });
  });
  link.refuse = ({ method }) => (method === 'messages.send' ? { code: 'forbidden', message: 'No.' } : undefined);
  link.mend();
  for (const tab of [chat, second]) await expect.poll(() => tab.field.inputValue()).toBe('one');
  await expect.poll(() => link.answered).toContain('ui.saveDraft');
  // Nothing waits to be delivered. A snapshot may well show the draft.
  await expect.poll(() => kept(page)).not.toContain('"text":"one"');
  const states = () => link.answered.filter((method) => method === 'ui.state').length;
  const before = states();
  link.push('draft.replaced', { conversationId: chatId });
  await expect.poll(states).toBeGreaterThanOrEqual(before + 2);
  await page.evaluate(() => new Promise(requestAnimationFrame));
  expect([await chat.field.inputValue(), await second.field.inputValue()]).toEqual(['one', 'one']);
});

test.each([{ offline: false }, { offline: true }])(
  'a draft that one tab sends is not offered or saved again by the other (offline: $offline)',
  async ({ offline }) => {
    const { runtime, chatId, profile, link, page, chat } = await openFirstChat({ paused: true });
    if (offline) await link.cut();
    await chat.field.fill('only once');
    if (offline) await expect.poll(() => kept(page)).toContain('only once');
    const second = await newTab(profile, page.url());
    await expect.poll(() => second.field.inputValue()).toBe('only once');
    await second.field.press('Enter');
    await expect.poll(() => chat.field.inputValue()).toBe('');

    await chat.field.fill('the next');
    await expect.poll(() => second.field.inputValue()).toBe('the next');
    await page.close();
    link.mend();
    await expect.poll(async () => (await runtime.call('ui.state')).drafts).toEqual({ [chatId]: 'the next' });
    await expect.poll(() => storedBodies(runtime, chatId)).toEqual(['only once']);
  },
);

test.each([{ closes: false }, { closes: true }])(
  'a draft outlasts older states in the other tab until it is saved (its tab closes: $closes)',
  async ({ closes }) => {
    const { runtime, chatId, profile, link, page, chat } = await openFirstChat({ paused: true });
    const second = await newTab(profile, page.url());
    await second.loaded();
    let arrive = () => {};
    const onTheWay = new Promise<undefined>((resolve) => (arrive = () => resolve(undefined)));
    link.refuse = ({ method }) => (method === 'ui.saveDraft' ? onTheWay : undefined);
    await chat.field.fill('slow');
    await expect.poll(() => second.field.inputValue()).toBe('slow');
    const states = link.answered.filter((method) => method === 'ui.state').length;
    link.push('draft.replaced', { conversationId: chatId });
    await expect.poll(() => link.answered.filter((method) => method === 'ui.state')).toHaveLength(states + 2);
    await second.page.evaluate(() => new Promise(requestAnimationFrame));
    expect(await second.field.inputValue()).toBe('slow');

    if (closes) await page.goto('about:blank');
    arrive();
    await expect.poll(async () => (await runtime.call('ui.state')).drafts).toEqual({ [chatId]: 'slow' });
    await runtime.call('ui.saveDraft', { conversationId: chatId, text: '' });
    await expect.poll(() => second.field.inputValue()).toBe('');
  },
);

test('a device whose access was removed keeps no snapshot', async () => {
  const { profile, page, chat } = await openFirstChat({ paused: true });
  await chat.send('confidential');
  await expect.poll(() => kept(page)).toMatch(/"list":.*confidential.*allowedMethods/s);
  await profile.routeWebSocket(/\/ws$/, (socket) => socket.onMessage(() => socket.close({ code: 4403 })));
  await page.reload();
  await expect.poll(() => kept(page)).not.toMatch(/confidential|allowedMethods/);
  expect(await page.getByRole('log').count()).toBe(0);
});

test('in the iPhone’s app a removed phone can be connected again', async () => {
  const profile = await newProfile(phoneScreen);
  await profile.addInitScript(() => {
    const forget = () => (document.title = 'forgotten');
    Object.assign(globalThis, { tamselHosted: { v: 1, forget } });
  });
  await profile.routeWebSocket(/\/ws$/, (socket) => socket.onMessage(() => socket.close({ code: 4403 })));
  const page = await openPage(await launchRuntime(), { profile });
  await page.getByText('The company no longer knows this iPhone.').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await page.getByRole('button', { name: 'Connect again' }).click();
  await expect.poll(() => page.title()).toBe('forgotten');
});
