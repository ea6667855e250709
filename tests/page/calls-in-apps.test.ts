import { expect, test } from 'vitest';
import type { DesktopApi, WindowTarget } from '../../common/desktop/desktop-api.ts';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { letHear, plantModel } from '../support/speech-models.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { say, silence, speakingProfile } from './microphone.ts';
import { PhoneApp } from './phone-app.ts';

declare const desktop: { told: unknown[]; navigate(target: WindowTarget): void; endCall(chatId: string): void };

function playDesktop() {
  const told: unknown[] = [];
  const desktop = { told };
  const keep = (name: string) => (listener: unknown) => {
    Object.assign(desktop, { [name]: listener });
    return () => {};
  };
  const api: Partial<DesktopApi> = {
    voiceLive: (live) => void told.push(live),
    bubbleCall: (call) => void told.push(call?.conversationId ?? null),
    onNavigate: keep('navigate'),
    onEndCall: keep('endCall'),
  };
  Object.assign(globalThis, { desktop });
  Object.assign(globalThis.ostrel!, api);
}

test('the bubble calls a chat in the window, shows the call, and ends it', async () => {
  const runtime = await launchSetUpRuntime();
  for (const model of turnModels) plantModel(runtime.data, model);
  await letHear(runtime);
  const { chatId } = await firstChat(runtime);
  say(silence(60));
  const page = await (await speakingProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(playDesktop);
  await page.goto(`${runtime.url}/#/tasks`);
  const told = () => page.evaluate(() => desktop.told);
  await expect.poll(told).toEqual([false, null]);

  await page.evaluate((conversationId) => desktop.navigate({ conversationId, call: true }), chatId);
  await expect.poll(told).toEqual([false, null, true, chatId]);
  await expect.poll(async () => (await runtime.call('calls.live')).calls).toMatchObject([{ conversationId: chatId }]);
  await page.evaluate((id) => desktop.endCall(id), chatId);
  await expect.poll(told).toEqual([false, null, true, chatId, false, null]);
  await expect.poll(() => runtime.call('calls.live')).toEqual({ calls: [] });
});

test("the phone's app hears when its page is silent, and may replace it only out of sight", async () => {
  const phone = await PhoneApp.open(await launchSetUpRuntime());
  await expect.poll(() => phone.posted('voice.live')).toContainEqual({ t: 'voice.live', on: false });
  for (const id of [0, -1, 1.5, '7', 8]) await phone.tell({ t: 'update.idle', id });
  await phone.page.evaluate(() => Object.defineProperty(document, 'hidden', { value: true }));
  await phone.tell({ t: 'update.idle', id: 9 });
  expect(await phone.posted('update.idle')).toEqual([
    { t: 'update.idle', id: 8, ready: false },
    { t: 'update.idle', id: 9, ready: true },
  ]);
});

test("a phone's sound goes another way from a call's sheet, or the phone says why not", async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const phone = await PhoneApp.open(runtime, `/chat/${chatId}`);
  const { page } = phone;
  await page.getByRole('button', { name: 'Call', exact: true }).click();
  await phone.tell({ t: 'status', audioRoute: true });
  await page.getByRole('button', { name: /^Audio devices/ }).click();
  await expect.poll(() => phone.posted('call.audioRoutes')).toHaveLength(1);
  const known = { t: 'call.audioRoutes', routes: ['earpiece', '', 'speaker'], current: 'earpiece' };
  await phone.tell(known);
  await page.getByRole('menuitemcheckbox', { name: 'Speaker' }).click();
  expect(await phone.posted('call.audioRoute')).toEqual([{ t: 'call.audioRoute', route: 'speaker' }]);
  await phone.tell({ ...known, error: 'Another call has the speaker.' });
  await page.getByText('Another call has the speaker.').waitFor();
});
