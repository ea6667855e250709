import { expect, test } from 'vitest';
import { transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { colleagueToken } from '../support/colleague.ts';
import { crashAndRestart } from '../support/runtime.ts';
import { seriousProblems } from './accessibility.ts';
import { openPage, phoneScreen, screens, signInAddress } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { keepTrack, say, speakingProfile, voice } from './microphone.ts';
import { speaking } from './spoken-chat.ts';

test('speak, stop, correct a word, send', async () => {
  const { page, chat, button, hears, speak, text, lines, provider } = await speaking();
  hears('ask the old ⟦?laundry|32%|foundry 61%⟧ for drinks');
  await chat.field.fill('Please  today.');
  await chat.field.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(7, 7));
  await speak(2);
  await button('Stop dictation').click();
  await expect.poll(text).toBe('Please ask the old laundry for drinks today.');
  const unsure = await page.locator('.unsure-words mark').boundingBox();
  await page.mouse.click(unsure!.x + 10, unsure!.y + 10);
  await page.getByRole('dialog', { name: 'Other words for this place' }).waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await button(/^foundry/).click();
  await button('Send').click();
  await expect
    .poll(lines)
    .toMatchObject([{ body: 'Please ask the old foundry for drinks today.', meta: { via: 'voice' } }]);
  expect(provider.posts).toHaveLength(1);
});

test.each(screens)(
  'whoever dictates and opens another page sees there that they are heard: $name',
  async ({ screen }) => {
    const { page, button, chat, hears, speak, text } = await speaking(screen);
    hears('Call the roofer.');
    await page.evaluate(keepTrack);
    const note = page.getByRole('status').getByText('Your microphone is on: dictating in Manager');
    await speak(2);
    expect(await note.count()).toBe(0);
    await page.evaluate(() => location.assign('#/tasks'));
    await note.waitFor();
    await page.screenshot({ path: `/tmp/heard-shots/dictating-${screen.hasTouch ? 'phone' : 'desktop'}.png` });
    await button('Show').click();
    await button('Stop dictation').waitFor();
    await note.waitFor({ state: 'detached' });
    await page.evaluate(() => location.assign('#/settings'));
    await button('Stop').click();
    await note.waitFor({ state: 'detached' });
    expect(await page.evaluate('stillOpen()')).toEqual([]);
    await page.goBack();
    await chat.loaded();
    await expect.poll(text).toBe('Call the roofer.');
  },
);

test('a line that is sent while it is still being heard goes out with its words, and a cancelled one with none', async () => {
  const { page, chat, button, provider, speak, lines } = await speaking();
  let answer = () => {};
  const wait = new Promise<void>((resolve) => (answer = resolve));
  provider.answer(transcriptions, { json: { text: 'Call the roofer.' }, wait });
  await speak(2);
  await button('Send').click();
  await chat.log.getByText('Transcribing…').waitFor();
  answer();
  await expect.poll(lines).toMatchObject([{ body: 'Call the roofer.' }]);

  await speak(2);
  await button('Cancel dictation').click();
  await button('Dictate').waitFor();
  await page.reload();
  await chat.loaded();
  expect([await chat.field.inputValue(), provider.posts.length]).toEqual(['', 1]);
});

test('words that come late leave the caret to who types on, and can be undone', async () => {
  const { page, chat, button, provider, speak, text } = await speaking();
  let answer = () => {};
  const wait = new Promise<void>((resolve) => (answer = resolve));
  provider.answer(transcriptions, { json: { text: 'Middle ⟦?wards|40%|words 50%⟧.' }, wait });
  await chat.field.pressSequentially('Start. End');
  await chat.field.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(6, 6));
  await speak(2);
  await button('Stop dictation').click();
  await chat.field.press('End');
  await page.keyboard.type(' of te');
  answer();
  await expect.poll(text).toBe('Start. Middle wards. End of te');
  await page.keyboard.type('xt');
  expect(await text()).toBe('Start. Middle wards. End of text');

  const unsure = await page.locator('.unsure-words mark').boundingBox();
  await page.mouse.click(unsure!.x + 10, unsure!.y + 10);
  await button(/^words/).click();
  await expect.poll(text).toBe('Start. Middle words. End of text');
  await page.keyboard.press('Control+z');
  await expect.poll(text).toBe('Start. Middle wards. End of text');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  await expect.poll(text).toBe('Start. End of te');
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(text).toBe('Start. Middle wards. End of te');
});

test('one key begins and ends a dictation, and where nothing can hear it, its notice leads to the settings', async () => {
  const runtime = await launchSetUpRuntime({ fake: false });
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  say(voice(2));
  await page.getByRole('button', { name: 'Dictate', disabled: false }).press('Space');
  await button('Stop dictation').waitFor();
  await page.waitForTimeout(2000);
  await page.keyboard.press('Space');
  await button('Transcribe again').waitFor();
  const choice = page.getByRole('combobox', { name: 'Speech to text: provider' }).and(page.locator(':focus'));
  await button('Open').click();
  await choice.waitFor();
  await button('Advanced').click();
  await choice.waitFor({ state: 'detached' });
  await button('Get one').click();
  await choice.waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/get-one.png` });
});

test('what was said when the page went is in the composer at the next visit', async () => {
  const { page, chat, hears, speak, text, provider } = await speaking();
  hears('Water the plants.');
  await speak(4);
  await page.reload();
  await expect.poll(text).toBe('Water the plants.');
  await page.reload();
  await chat.loaded();
  expect([await text(), provider.posts.length]).toEqual(['Water the plants.', 1]);
});

test('a line that is sent while words of the last visit are still being heard takes them along', async () => {
  const { page, chat, button, provider, speak, lines } = await speaking();
  let answer = () => {};
  const wait = new Promise<void>((resolve) => (answer = resolve));
  provider.answer(transcriptions, { json: { text: 'Water the plants.' }, wait });
  await speak(4);
  await page.reload();
  await chat.loaded();
  await chat.field.fill('Today:');
  await button('Transcribing dictation').waitFor();
  await button('Send').click();
  await chat.log.getByText('Transcribing…').waitFor();
  answer();
  await expect.poll(lines).toMatchObject([{ body: 'Today: Water the plants.' }]);
});

test('without a connection the recording waits in its composer, also after a reload, and is heard once', async () => {
  const { runtime, chatId, page, button, link, hears, speak, text, provider, lines } = await speaking();
  hears('Buy oats.');
  const offline = 'The connection is down: the recording uploads once it is back. The recording was attached instead.';
  await link.cut();
  await speak(7);
  await button('Stop dictation').click();
  await page.getByText(`Dictation not transcribed · ${offline}`).waitFor();
  await page.reload();
  await button('Transcribe again').click();
  await page.getByText('Not uploaded yet').waitFor();
  link.mend();
  await expect.poll(async () => (await runtime.call('ui.state')).draftFiles?.[chatId]).toHaveLength(1);
  await button('Transcribe again').click();
  await expect.poll(text).toBe('Buy oats.');
  expect([await button('Transcribe again').count(), provider.posts.length]).toEqual([0, 1]);

  await link.cut();
  await speak(7);
  await button('Stop dictation').click();
  await button('Transcribe again').waitFor();
  await button('Send').click();
  await page.reload();
  link.mend();
  const recording = {
    name: expect.stringMatching(/^Dictation .*\.wav$/),
    fileId: expect.stringMatching(/^[\da-f]{64}$/),
  };
  await expect.poll(lines).toMatchObject([{ body: 'Buy oats.', attachments: [recording] }]);
  expect(await button('Transcribe again').count()).toBe(0);
});

test('a recording for a chat that was deleted before it went can still be heard', async () => {
  const { runtime, chatId, page, button, link, hears, speak } = await speaking();
  await link.cut();
  await speak(7);
  await button('Stop dictation').click();
  await button('Transcribe again').waitFor();
  await button('Send').click();
  await expect.poll(() => button('Transcribe again').count()).toBe(0);
  await runtime.call('chats.delete', { id: chatId });
  hears('Buy oats.');
  link.mend();
  await button('Transcribe again').click();
  await expect.poll(() => page.evaluate(() => localStorage.getItem('ot.stranded'))).toBe('["Buy oats."]');
});

test('whoever has gone on is led to the recording that stands in place of their words', async () => {
  const { page, button, provider, speak } = await speaking();
  provider.answer(transcriptions, { status: 400 });
  await speak(2);
  await page.evaluate(() => location.assign('#/tasks'));
  await button('Stop').click();
  await page.getByText(/^Dictation not transcribed · /).waitFor();
  await button('Open').click();
  await button('Transcribe again').waitFor();
});

test('what is said into a chat that is deleted meanwhile is left to the person', async () => {
  const { runtime, chatId, page, button, hears, speak } = await speaking();
  hears('Buy oats.');
  await speak(2);
  await runtime.call('chats.delete', { id: chatId });
  await button('Stop').click();
  await expect.poll(() => page.evaluate(() => localStorage.getItem('ot.stranded'))).toBe('["Buy oats."]');
});

test('a runtime that is killed while it hears is not paid for twice, and the recording stays', async () => {
  const { page, runtime, button, hears, speak, text, provider } = await speaking();
  provider.answer(transcriptions, 'hang');
  await speak(2);
  await button('Stop dictation').click();
  await expect.poll(() => provider.posts.length).toBe(1);
  await crashAndRestart(runtime);
  await page
    .getByText(/An earlier try gave no text and may have been billed.*The recording was attached instead/)
    .waitFor();
  expect(provider.posts).toHaveLength(1);
  hears('Feed the cat.');
  await button('Transcribe again').click();
  await expect.poll(text).toBe('Feed the cat.');
});

test('a refused transcription leaves the recording, and a refused microphone its reason', async () => {
  const { page, button, provider, speak, lines } = await speaking();
  provider.answer(transcriptions, { status: 400 });
  await speak(2);
  await button('Send').click();
  await page.getByText(/^Dictation not transcribed · .*The recording was attached instead\.$/).waitFor();
  await page.getByText(/^Not sent yet · /).waitFor();
  expect(await lines()).toEqual([]);
  await button('Send').click();
  await expect.poll(lines).toMatchObject([{ attachments: [{ name: expect.stringMatching(/^Dictation .*\.wav$/) }] }]);

  await page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = async () => {
      throw new DOMException('Permission denied', 'NotAllowedError');
    };
  });
  await button('Dictate').click();
  await page.getByText(/^Microphone unavailable · /).waitFor();
  await button('Dictate').waitFor();
});

test('a colleague speaks too, and has a recording that gave no words heard again', async () => {
  const { runtime, provider, hears } = await speaking();
  const { id: personId } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const { id: chatId } = await runtime.call('chats.create', { title: 'Us', agentIds: [], people: [personId] });
  const page = await (await speakingProfile()).newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${chatId}`));
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  provider.answer(transcriptions, { status: 400 });
  say(voice(35));
  await button('Dictate').click();
  await button('Stop dictation').waitFor();
  await page.waitForTimeout(35000);
  await button('Stop dictation').click();
  hears('Hello from Max.');
  await button('Transcribe again').click();
  await expect.poll(() => new ChatPage(page).field.inputValue()).toBe('Hello from Max.');
});

test('over plain http from another device, no dictation is offered', async () => {
  const { page, button } = await speaking(phoneScreen);
  await button('Dictate').waitFor();
  await page.addInitScript(() => {
    Object.defineProperty(globalThis, 'isSecureContext', { value: false });
    Object.defineProperty(navigator, 'mediaDevices', { value: undefined });
  });
  await page.reload();
  await new ChatPage(page).loaded();
  expect(await button('Dictate').count()).toBe(0);
});
