import { expect, test } from 'vitest';
import { pcm16Bytes } from '../../common/sound/pcm.ts';
import { transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { openPage } from './browser.ts';
import { finger } from './hands.ts';
import { keepTrack } from './microphone.ts';
import { PhoneApp } from './phone-app.ts';
import { hearingRuntime, speaking } from './spoken-chat.ts';

test('a dictation goes on with the next microphone, and ends with its words when there is none', async () => {
  const { page, button, hears, speak, text, provider } = await speaking();
  await page.evaluate(keepTrack);
  hears('Before and after.');
  await speak(2);
  await page.evaluate('unplug()');
  await expect.poll(() => page.evaluate('stillOpen()')).toContain('a microphone');
  await page.waitForTimeout(2000);
  await page.evaluate(`navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('No microphone'))`);
  await page.evaluate('unplug()');
  await expect.poll(text).toBe('Before and after.');
  await button('Dictate').waitFor();
  expect(await page.evaluate('stillOpen()')).toEqual([]);
  // Both parts: a second has 32 kB.
  expect(provider.posts.map(({ body }) => body.length > 100_000)).toEqual([true]);
});

test('a dictation that is cancelled while the browser asks for the microphone leaves it closed', async () => {
  const { page, button } = await speaking();
  await page.evaluate(keepTrack);
  await page.evaluate(`{
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia;
    const allowed = new Promise((resolve) => (allow = resolve));
    mediaDevices.getUserMedia = (wanted) => allowed.then(() => open(wanted));
  }`);
  await button('Dictate').click();
  await button('Cancel dictation').click();
  await button('Dictate').waitFor();
  await page.evaluate('allow()');
  await expect.poll(() => page.evaluate('stillOpen()')).toEqual([]);
  await button('Dictate').waitFor();
});

test('a second tab leaves a dictation to the tab that records it, and gets its words', async () => {
  const { runtime, chatId, page, button, hears, speak, text, provider } = await speaking();
  hears('Said once.');
  await speak(4);
  const other = await openPage(runtime, { route: `/chat/${chatId}`, profile: page.context() });
  await other.getByRole('button', { name: 'Dictate', exact: true }).waitFor();
  await page.bringToFront();
  await button('Stop dictation').click();
  await expect.poll(text).toBe('Said once.');
  await expect.poll(() => other.getByRole('textbox', { name: /^Message / }).inputValue()).toBe('Said once.');
  expect(provider.posts).toHaveLength(1);
});

test('in the phone’s app, a dictation hears its mix, and the microphone once that is lost', async () => {
  const { runtime, provider, chatId } = await hearingRuntime();
  provider.answer(transcriptions, { json: { text: 'Heard on the phone.' } });
  const phone = await PhoneApp.open(runtime, `/chat/${chatId}`);
  const { page } = phone;
  await page.evaluate(keepTrack);
  const dictate = page.getByRole('button', { name: 'Dictate', exact: true });
  await dictate.waitFor();
  await phone.tell({ t: 'phoneAudio', on: true, available: true });
  await dictate.tap();
  await expect.poll(() => phone.posted('mix.start')).toHaveLength(1);
  const [{ id } = {}] = await phone.posted('mix.start');
  await phone.tell({ t: 'mix.started', id });
  const stop = page.getByRole('button', { name: 'Stop dictation' });
  await stop.waitFor();
  const sound = pcm16Bytes(Float32Array.from({ length: 32_000 }, (_, at) => 0.3 * Math.sin(at / 12)));
  await phone.tell({ t: 'mix.pcm', id, data: Buffer.from(sound).toString('base64') });
  expect(await page.evaluate('stillOpen()')).toEqual([]);
  await phone.tell({ t: 'mix.lost', id });
  await expect.poll(() => page.evaluate('stillOpen()')).toContain('a microphone');
  await finger.press(stop);
  await expect.poll(() => page.getByRole('textbox', { name: /^Message / }).inputValue()).toBe('Heard on the phone.');
  expect(await page.evaluate('stillOpen()')).toEqual([]);
});

/** A disk with room for so many bytes of recordings. A write beyond that fails, as the browser lets it. */
const fullDisk = (room: number) => `{
  const sizes = new Map();
  const { put, delete: remove } = IDBObjectStore.prototype;
  IDBObjectStore.prototype.put = function (value, key) {
    sizes.set(key, (value?.blob?.size ?? 0) + (value?.rest?.length ?? 0));
    if ([...sizes.values()].reduce((sum, size) => sum + size, 0) <= ${room}) return put.call(this, value, key);
    sizes.delete(key);
    throw new DOMException('No room', 'QuotaExceededError');
  };
  IDBObjectStore.prototype.delete = function (range) {
    for (const key of sizes.keys()) if (range === key || range.includes?.(key)) sizes.delete(key);
    return remove.call(this, range);
  };
}`;

test('on a disk that holds a recording only once, it outlives the page all the same', async () => {
  const { runtime, chatId, page, button, link, speak, text, hears } = await speaking();
  await page.evaluate(fullDisk(400_000));
  await link.cut();
  // 7 seconds have 224 kB.
  await speak(7);
  await button('Stop dictation').click();
  await button('Transcribe again').waitFor();
  await page.reload();
  await button('Transcribe again').waitFor();
  link.mend();
  hears('All of it.');
  await expect.poll(async () => (await runtime.call('ui.state')).draftFiles?.[chatId]).toHaveLength(1);
  await button('Transcribe again').click();
  await expect.poll(text).toBe('All of it.');
});
