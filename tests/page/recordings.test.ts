import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { newProfile, openPage, phoneScreen, screens } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { say, speakingProfile, voice } from './microphone.ts';
import { fence, openScriptedChat, uiFences } from './scripted-chat.ts';

declare const openDevices: () => string[];
declare const unplugDevices: () => void;

/** From then on its pages know which microphones, cameras and screens they have open. */
async function watchDevices(profile: BrowserContext): Promise<void> {
  await profile.addInitScript(() => {
    const tracks: MediaStreamTrack[] = [];
    // Pages without a secure address have none.
    if (!navigator.mediaDevices) return;
    for (const name of ['getUserMedia', 'getDisplayMedia'] as const) {
      const open = navigator.mediaDevices[name].bind(navigator.mediaDevices);
      navigator.mediaDevices[name] = async (wanted) => {
        const stream = await open(wanted);
        tracks.push(...stream.getTracks());
        return stream;
      };
    }
    const open = () => tracks.filter(({ readyState }) => readyState === 'live');
    Object.assign(globalThis, {
      openDevices: () => open().map(({ kind }) => kind),
      unplugDevices() {
        for (const track of open()) {
          track.stop();
          track.dispatchEvent(new Event('ended'));
        }
      },
    });
  });
}

const devicesOf = (page: Page) => page.evaluate(() => openDevices());

/** Whatever records now has run for so many seconds, or more: a busy page skips some. Finished films show their length, too. */
function hasRun(page: Page, seconds: number): Promise<void> {
  const status = page.locator(':is(.record-bar, .record-widget):has(.record-dot) [role=status]');
  return status.filter({ hasText: new RegExp(`^0:0[${seconds}-9]`) }).waitFor();
}

async function openComposer(screen?: BrowserContextOptions) {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  say(voice(30));
  const profile = await speakingProfile(screen);
  await watchDevices(profile);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const chat = new ChatPage(page);
  await chat.loaded();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const lengths = async (fileIds: string[]) => {
    const entries = await runtime.call('media.list', { fileIds });
    return fileIds.map((id) => entries.find(({ fileId }) => fileId === id)?.durationMs ?? 0);
  };
  return {
    runtime,
    chatId,
    link,
    page,
    chat,
    button,
    async record(item: string): Promise<void> {
      await button('Add').click();
      await page.getByRole('menuitem', { name: item }).click();
    },
    attached: (name: RegExp) => page.locator('.composer .file-chip button').getByText(name).waitFor(),
    async sentLengths() {
      await chat.field.fill('Look');
      await button('Send').click();
      const newest = async () => (await runtime.call('messages.list', { conversationId: chatId, limit: 1 }))[0];
      await expect.poll(async () => (await newest())?.body).toBe('Look');
      const fileIds = ((await newest())?.attachments ?? []).map(({ fileId }) => fileId);
      await expect.poll(() => lengths(fileIds)).not.toContain(0);
      return lengths(fileIds);
    },
  };
}

test('sound and film are recorded in the composer, and reach the chat with their length', async () => {
  const { page, chat, button, record, sentLengths, attached } = await openComposer();
  await record('Record audio');
  await hasRun(page, 2);
  expect(await devicesOf(page)).toEqual(['audio']);
  await page.evaluate(() => unplugDevices());
  await page.getByText('A device was disconnected.').waitFor();
  await attached(/^Recording .*\.wav$/);
  await record('Record video');
  await button('Photo').waitFor();
  await button('Record').click();
  await hasRun(page, 2);
  await button('Stop').click();
  await attached(/^Video .*\.webm$/);
  expect(await devicesOf(page)).toEqual([]);

  for (const ms of await sentLengths()) expect(ms).toBeGreaterThan(1500);
  await chat.log.getByTitle(/^Video /).click();
  const film = page.locator('video');
  const sought = await film.evaluate(async (player: HTMLVideoElement) => {
    if (player.readyState === 0) await new Promise((done) => (player.onloadedmetadata = done));
    player.currentTime = 1.5;
    await new Promise((done) => (player.onseeked = done));
    return [Number.isFinite(player.duration), player.currentTime];
  });
  expect(sought).toEqual([true, 1.5]);
});

test('a recording outlives its page, and an upload that failed', async () => {
  const { page, link, button, record, sentLengths, attached } = await openComposer();
  await record('Record audio');
  await hasRun(page, 3);
  await page.reload();
  await page.getByText(/^Unsent recording · 0:\d\d$/).waitFor();
  link.refuse = ({ method }) =>
    method === 'files.uploadChunk' ? { code: 'internal', message: 'No room.' } : undefined;
  await button('Attach').click();
  await page.getByText('Not attached: No room.').waitFor();
  expect(await button('Send').getAttribute('aria-disabled')).toBe('true');
  link.refuse = () => undefined;
  await button('Attach').click();
  await attached(/^Recording .*\.wav$/);
  const [ms] = await sentLengths();
  expect(ms).toBeGreaterThan(1500);
  await page.reload();
  await page.getByText('Look').last().waitFor();
  expect(await page.getByText('Unsent recording').count()).toBe(0);
});

test('a film goes on in a narrower window, ends when its chat is left, and waits there until it is discarded', async () => {
  const { page, button, record } = await openComposer();
  await record('Record video');
  await button('Record').click();
  await hasRun(page, 1);
  await page.setViewportSize({ width: 600, height: 800 });
  await hasRun(page, 3);
  await page.evaluate(() => location.assign('#/tasks'));
  await expect.poll(() => devicesOf(page)).toEqual([]);
  await page.goBack();
  await page.getByText(/^Unsent recording · 0:\d\d$/).waitFor();
  await button('Discard recording').click();
  await button('Discard').click();
  await expect.poll(() => page.getByRole('group', { name: 'Record video' }).count()).toBe(0);
  await page.reload();
  await button('Add').waitFor();
  expect(await page.getByText('Unsent recording').count()).toBe(0);
});

test.each(screens)('the recording bar: $name', async ({ screen }) => {
  const { page, button, record, attached } = await openComposer(screen);
  await record('Record audio');
  await hasRun(page, 1);
  expect([
    ...(await seriousProblems(page)),
    ...(screen.hasTouch ? await smallTouchTargets(page, '.record-bar') : []),
  ]).toEqual([]);
  await button('Stop').click();
  await attached(/^Recording .*\.wav$/);
});

test('a phone films with its own camera, and a mini-app gets what the person speaks for it', async () => {
  let link = new FaultyLink();
  const { page, profile, button, agentWrites } = await openScriptedChat(phoneScreen, async (screen) => {
    const made = await newProfile(screen);
    link = await FaultyLink.into(made);
    return made;
  });
  await profile.grantPermissions(['microphone']);
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Record video' }).click();
  await (await choosing).setFiles('runtime/media/samples/film.webm');
  await page.getByRole('button', { name: /^film.webm/ }).waitFor();

  await agentWrites(fence('app title="Talk" todo permissions="microphone"', '<p>Hi</p>'));
  await button('Allow').click();
  const frame = await (await page.locator('.mini-app iframe.ready').elementHandle())?.contentFrame();
  const ask = () => frame?.evaluate('ot.ready.then(() => ot.record({ maxSeconds: 5 })).catch(String)');
  const cancelled = ask();
  const dialog = page.getByRole('dialog', { name: 'Record for mini-app' });
  await dialog.getByRole('button', { name: 'Start microphone' }).click();
  await dialog.getByRole('button', { name: 'Record', exact: true }).click();
  await hasRun(page, 1);
  expect(await smallTouchTargets(page, '.record-widget')).toEqual([]);
  await dialog.getByRole('button', { name: 'Stop' }).click();
  const upload = deferred<undefined>();
  link.refuse = ({ method }) => (method === 'files.uploadChunk' ? upload.promise : undefined);
  await dialog.getByRole('button', { name: 'Send' }).click();
  await page.keyboard.press('Escape');
  expect(await cancelled).toContain('Recording cancelled.');
  upload.resolve(undefined);
  await expect.poll(() => link.answered).toContain('files.uploadChunk');

  const handed = ask();
  await dialog.getByRole('button', { name: 'Resume unsent recording' }).click();
  await dialog.getByRole('button', { name: 'Send' }).click();
  expect(await handed).toMatchObject({ name: expect.stringMatching(/^recording-.*\.wav$/), mime: 'audio/wav' });
});

test('an agent gets the film, the screen and the voice that it asked for', async () => {
  const { page, profile, button, agentWrites, told } = await openScriptedChat();
  await profile.grantPermissions(['microphone', 'camera']);
  await watchDevices(profile);
  await page.reload();
  await agentWrites(
    uiFences({ type: 'record', mode: 'video', maxSeconds: 2, instructions: 'Say hello.', script: 'Hello, I am Ann.' }),
  );
  await page.evaluate(() => {
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia;
    mediaDevices.getUserMedia = async () => {
      mediaDevices.getUserMedia = open;
      throw new DOMException('No', 'NotAllowedError');
    };
  });
  await button('Start camera').click();
  await page.getByText('Access was not allowed.').waitFor();
  await button('Start camera').click();
  await button('Record').waitFor();
  await page.evaluate(() => unplugDevices());
  // Until others are open in their place, a press on "Record" has nothing to record.
  await expect.poll(() => devicesOf(page)).toHaveLength(2);
  await button('Record').click();
  // Until it ends by itself, and after that.
  await page.getByText(/^0:0\d \/ 0:02/).waitFor();
  await button('Send').waitFor();
  expect(await devicesOf(page)).toEqual([]);
  const film = page.locator('.record-widget video');
  await expect.poll(() => film.evaluate(({ duration }: HTMLVideoElement) => Number.isFinite(duration))).toBe(true);
  await button('Send').click();
  await expect.poll(told).toMatch(/Recorded 0:\d\d/);
  await page.locator('.ask-receipt').waitFor();

  await agentWrites(uiFences({ type: 'record', mode: 'screen', instructions: 'Show me.' }));
  await button('Choose screen').click();
  await button('Record').click();
  await hasRun(page, 1);
  await button('Stop').click();
  await button('Send').click();
  await expect.poll(told).toMatch(/"Show me\."\)\s+Recorded 0:\d\d/);
});

test("somebody else's answer does not cut off who is speaking", async () => {
  const { runtime, chatId, page, chat, profile, button, agentWrites } = await openScriptedChat();
  await profile.grantPermissions(['microphone']);
  await agentWrites(uiFences({ type: 'record', mode: 'audio' }));
  await button('Start microphone').click();
  await button('Record').click();
  await hasRun(page, 1);
  const [asking] = await runtime.call('messages.list', { conversationId: chatId, limit: 1 });
  const { id: file } = await runtime.call('files.upload', { name: 'a.wav', mime: 'audio/wav', dataBase64: 'AAAA' });
  await runtime.call('blocks.answer', { messageId: asking?.id ?? '', blockIndex: 0, answer: { file } });
  await chat.log.getByText('Recorded').waitFor();
  await hasRun(page, 3);
  await button('Stop').click();
  await button('Send').click();
  await page.getByText(/This was answered already/).waitFor();
  await button('Retake').click();
  await page.locator('.ask-receipt').waitFor();
});

test("whoever says that they can't do it is asked before their recording goes", async () => {
  const { runtime, page, profile, button, agentWrites } = await openScriptedChat();
  await profile.grantPermissions(['microphone']);
  await agentWrites(uiFences({ type: 'record', mode: 'audio', instructions: 'Say hello.', todo: true }));
  await button('Start microphone').click();
  await button('Record').click();
  await hasRun(page, 1);
  await button('Stop').click();
  await button('Send').waitFor();
  const [todo] = await runtime.call('tasks.list', {});

  await page.evaluate(() => location.assign('#/tasks'));
  await page.getByText('Say hello.').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: "Can't do…" }).click();
  const reason = page.getByRole('textbox', { name: "Why you can't do this" });
  await reason.press('Enter');
  const question = page.getByRole('dialog', { name: 'Discard recording?' });
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect((await runtime.call('tasks.get', { id: todo!.id })).assigneeKind).toBe('human');
  await reason.press('Enter');
  await question.getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => reason.count()).toBe(0);
  expect(await page.getByText('Unsent recording').count()).toBe(0);
});
