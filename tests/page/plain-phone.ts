import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, ownKey, phoneScreen } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { MovingProxy } from './moving-proxy.ts';

/** A PC that is open to its network, and a phone that reaches it there over plain http, where the test leads it. */
export async function homeAndPhone(ui?: string) {
  const home = await launchSetUpRuntime({ peer: 'lan', env: { OSTREL_TEST_LAN: '1' }, ui });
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
export async function join(home: RuntimeProcess, phone: Page, code: string) {
  await phone.goto(code);
  await phone.getByRole('img', { name: /^Code \d/ }).waitFor();
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id ?? '', accept: true });
  await phone.waitForURL((url) => !url.pathname.startsWith('/pair'));
  await ownKey(phone);
  return request;
}
