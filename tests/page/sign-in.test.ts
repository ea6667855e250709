import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { newProfile, openPage, signInAddress } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, openFirstChat, storedBodies } from './chat-page.ts';

const notConnected = 'This browser is not connected.';

test('the token leaves the address; without one the page says what to do; an old address does no harm', async () => {
  const runtime = await launchSetUpRuntime();
  const page = await (await newProfile()).newPage();
  await page.goto(runtime.url);
  await page.getByText(notConnected).waitFor();

  await page.goto(signInAddress(runtime));
  await page.getByText('Nothing needs you right now.').waitFor();
  expect(page.url()).not.toContain('token');

  await page.goto('about:blank');
  await page.goto(signInAddress({ url: runtime.url, token: 'of-an-earlier-start' }));
  await page.getByText('Nothing needs you right now.').waitFor();
});

/** The runtime has stopped, and the page holds a line and a draft that it never got. */
async function strandedPage() {
  const opened = await openFirstChat({ paused: true });
  await opened.runtime.stop('SIGKILL');
  await opened.chat.send('waiting line');
  await opened.chat.field.fill('waiting draft');
  await expect.poll(() => opened.chat.texts('.waiting')).toEqual(['waiting line']);
  return opened;
}

const tabs = [{ tab: 'the same tab' }, { tab: 'a second tab' }, { tab: 'a later tab' }];

async function openAddress(tab: string, old: Awaited<ReturnType<typeof strandedPage>>, address: string) {
  if (tab === 'a later tab') await old.page.goto('about:blank');
  const page = tab === 'the same tab' ? old.page : await old.profile.newPage();
  await page.goto(address);
  return page;
}

test.each(tabs)('lines and drafts survive a restart and its new address in $tab', async ({ tab }) => {
  const old = await strandedPage();
  const runtime = await launchRuntime({ data: old.runtime.data, port: old.runtime.port });
  const route = tab === 'the same tab' ? undefined : `/chat/${old.chatId}`;
  const chat = new ChatPage(await openAddress(tab, old, signInAddress(runtime, route)));

  await expect.poll(() => chat.settled()).toEqual(['waiting line']);
  await expect.poll(async () => (await runtime.call('ui.state')).drafts).toEqual({ [old.chatId]: 'waiting draft' });
  expect(await storedBodies(runtime, old.chatId)).toEqual(['waiting line']);
  if (tab !== 'a second tab') return expect(await chat.field.inputValue()).toBe('waiting draft');
  await expect.poll(() => old.chat.settled()).toEqual(['waiting line']);
});

test.each(tabs)('nothing of one company reaches another on the same port, opened in $tab', async ({ tab }) => {
  const old = await strandedPage();
  const runtime = await launchSetUpRuntime({ port: old.runtime.port });
  const page = await openAddress(tab, old, signInAddress(runtime));
  for (const shown of tab === 'a second tab' ? [page, old.page] : [page])
    await shown.getByText('Nothing needs you right now.').waitFor();
  // That may still be the old company's page. Whichever meets the new one first starts afresh, without its route.
  const { deviceId } = await runtime.call('system.info');
  await expect.poll(() => page.evaluate(() => localStorage.getItem('ot.company'))).toBe(deviceId);

  // Lines go in order, so one left over would have gone before this one.
  const { chatId } = await firstChat(runtime);
  const chat = new ChatPage(await openPage(runtime, { route: `/chat/${chatId}`, profile: old.profile }));
  await chat.send('fresh');
  await expect.poll(() => chat.settled()).toEqual(['fresh']);
  expect(JSON.stringify(old.link.requests)).not.toMatch(/waiting (line|draft)/);
});

test('a browser stays signed in after a restart, until it is removed', async () => {
  const first = await launchSetUpRuntime();
  const page = await openPage(first, { route: '/settings/devices' });
  await page.getByText(/^This browser · /).waitFor();
  await first.stop('SIGKILL');
  const runtime = await launchRuntime({ data: first.data, port: first.port });
  await expect.poll(async () => (await runtime.call('devices.list')).length).toBe(2);
  await page.goto('about:blank');
  await page.goto(`${runtime.url}/#/settings/devices`);
  await page.getByText(/^This browser · /).waitFor();

  const [pc, browser] = await runtime.call('devices.list');
  expect(browser?.name).toBe(`Chrome on ${pc?.name}`);
  await runtime.call('devices.revoke', { id: browser?.id });
  await page
    .getByText(/connected|removed/)
    .first()
    .waitFor();
});
