import { hostname } from 'node:os';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { newProfile, ownKey, phoneScreen } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, storedBodies } from './chat-page.ts';
import { MovingProxy } from './moving-proxy.ts';

const name = `${hostname().toLowerCase()}.local`;

async function homeAndPhone() {
  const home = await launchSetUpRuntime({ peer: 'lan', env: { OSTREL_TEST_LAN: '1' } });
  const { chatId, agentId } = await firstChat(home);
  await home.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  await expect.poll(async () => (await home.call('remote.state')).self.myId).toBeTruthy();
  await home.call('pwa.enable', { enabled: true, bind: 'lan' });
  const address = async () => (await home.call('remote.qr')).myId?.url ?? '';
  await expect.poll(address).toMatch(/^http:/);
  // While it moves there, it answers nowhere for a moment.
  await expect.poll(async () => (await fetch(await address())).ok).toBe(true);
  const code = new URL(await address());
  const network = await MovingProxy.start();
  const profile = await newProfile({ ...phoneScreen, proxy: { server: network.server } });
  return { home, chatId, network, profile, code, at: code.hostname };
}

/** The phone scans the code, and its person says yes at the PC. */
async function join(home: RuntimeProcess, phone: Page, code: string) {
  await phone.goto(code);
  await phone.getByRole('img', { name: /^Code \d/ }).waitFor();
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id ?? '', accept: true });
  await phone.waitForURL((url) => !url.pathname.startsWith('/pair'));
  await ownKey(phone);
  return request;
}

test('a phone joins by the PC’s name where that is known, and what waits on it arrives once the PC has another address', async () => {
  const { home, chatId, network, profile, code, at } = await homeAndPhone();
  network.lead({ [at]: at, [name]: at });
  const phone = await profile.newPage();
  await join(home, phone, code.href);
  expect(new URL(phone.url()).hostname).toBe(name);
  await phone.evaluate((hash) => void (location.hash = hash), `#/chat/${chatId}`);
  const chat = new ChatPage(phone);
  await chat.loaded();
  network.lead({});
  await chat.field.fill('Are you there?');
  await phone.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect.poll(() => chat.texts('.waiting')).toEqual(['Are you there?']);
  network.lead({ [name]: '127.0.0.1' });
  await expect.poll(() => chat.settled()).toEqual(['Are you there?']);
  expect(await storedBodies(home, chatId)).toEqual(['Are you there?']);
});

test('where the name is unknown, the phone says what to do, and its text can be taken along', async () => {
  const { home, chatId, network, profile, code, at } = await homeAndPhone();
  network.lead({ [at]: at });
  const phone = await profile.newPage();
  await phone.clock.install();
  await join(home, phone, code.href);
  expect(new URL(phone.url()).hostname).toBe(at);
  await phone.evaluate((hash) => void (location.hash = hash), `#/chat/${chatId}`);
  const chat = new ChatPage(phone);
  await chat.loaded();
  network.lead({});
  await chat.field.fill('Are you there?');
  await phone.getByRole('button', { name: 'Send', exact: true }).tap();
  await chat.field.fill('And a draft');
  await expect.poll(() => chat.texts('.waiting')).toEqual(['Are you there?']);
  await phone.clock.runFor(65_000);
  await phone.getByText(/Scan the code again on the PC · copy 2 unsent texts first/).waitFor();
  expect([...(await seriousProblems(phone)), ...(await smallTouchTargets(phone))]).toEqual([]);
  if (process.env.SHOTS) await phone.screenshot({ path: `${process.env.SHOTS}/lost.png` });
  await phone.getByRole('button', { name: 'Copy', exact: true }).tap();
  await phone.getByText('Copied').waitFor();

  const newAddress = '198.51.100.7';
  network.lead({ [newAddress]: at });
  const next = await profile.newPage();
  code.hostname = newAddress;
  const request = await join(home, next, code.href);
  expect(request).toMatchObject({ deviceKind: 'browser' });
  await next.evaluate((hash) => void (location.hash = hash), `#/chat/${chatId}`);
  const again = new ChatPage(next);
  await again.field.press('Control+v');
  await expect.poll(() => again.field.inputValue()).toBe('Are you there?\n\nAnd a draft');
});
