import { expect, test } from 'vitest';
import { transcriptionProvider, transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { mouse } from './hands.ts';
import { say, speakingProfile, voice } from './microphone.ts';
import { button } from './models-page.ts';

/** What the browser keeps of dictations. */
function keptSpeech(): Promise<IDBValidKey[]> {
  return new Promise((resolve) => {
    const opening = indexedDB.open('ostrel-pwa');
    opening.onsuccess = () => {
      const keys = opening.result
        .transaction('kv')
        .objectStore('kv')
        .getAllKeys(IDBKeyRange.bound('dictation', 'dictatioo'));
      keys.onsuccess = () => resolve(keys.result);
    };
  });
}

async function openTaskField() {
  const runtime = await launchSetUpRuntime({ fake: false });
  const provider = await transcriptionProvider();
  await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: provider.baseUrl, apiKey: provider.key });
  const hearing = async () => (await runtime.call('models.uses')).find(({ use }) => use === 'stt');
  await expect.poll(hearing).toMatchObject({ state: 'ready' });
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const profile = await speakingProfile();
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: '/tasks', profile });
  const field = page.getByRole('textbox', { name: 'New task' });
  return {
    runtime,
    provider,
    chatId,
    link,
    page,
    field,
    hears: (text: string) => provider.answer(transcriptions, { json: { text } }),
    async speak(seconds = 4) {
      // Who falls silent before they stop has that much written down already.
      say(voice(seconds + 10));
      await button(page, 'Dictate').click();
      await button(page, 'Stop dictation').waitFor();
      await page.waitForTimeout(seconds * 1000);
    },
  };
}

test('a task is spoken, and given at once with all its words', async () => {
  const { runtime, page, field, hears, speak } = await openTaskField();
  hears('water the plants');
  await field.fill('Today:');
  await speak();
  expect(await field.getAttribute('placeholder')).toBe('Listening…');
  await button(page, 'Give').click();
  const titles = async () => (await runtime.call('tasks.list')).map(({ title }) => title);
  await expect.poll(titles).toContain('Today: water the plants');
});

test('what was said into a field outlives a reload and a refused transcription', async () => {
  const { page, field, provider, hears, speak } = await openTaskField();
  await field.fill('Today:');
  hears('Feed the cat.');
  await speak();
  await page.reload();
  await expect.poll(() => field.inputValue()).toBe('Today: Feed the cat.');

  provider.answer(transcriptions, { status: 400 });
  await speak();
  await mouse.press(button(page, 'Give'));
  await page.getByText(/^Dictation not transcribed · .*The recording is kept\.$/).waitFor();
  expect(await field.inputValue()).toBe('Today: Feed the cat.');
  await page.reload();
  hears('Call the roofer.');
  await button(page, 'Transcribe again').click();
  await expect.poll(() => field.inputValue()).toBe('Today: Feed the cat. Call the roofer.');
  expect(provider.posts).toHaveLength(3);
  await expect.poll(() => page.evaluate(keptSpeech)).toEqual([]);
});

test('what was said into a field without a connection is offered to it once there is one, also after a reload', async () => {
  const { page, link, field, hears, speak } = await openTaskField();
  async function speakOffline() {
    await button(page, 'Dictate').waitFor();
    const speaking = speak(8);
    await button(page, 'Stop dictation').waitFor();
    await link.cut();
    await speaking;
    await button(page, 'Stop dictation').click();
    await page.getByText(/^Dictation not transcribed · .*The recording waits in this page\.$/).waitFor();
  }
  await speakOffline();
  link.mend();
  hears('Buy oats.');
  await button(page, 'Transcribe again').click();
  await expect.poll(() => field.inputValue()).toBe('Buy oats.');

  await speakOffline();
  await page.reload();
  link.mend();
  hears('Call the roofer.');
  await button(page, 'Transcribe again').click();
  await expect.poll(() => field.inputValue()).toBe('Buy oats. Call the roofer.');
  await expect.poll(() => page.evaluate(keptSpeech)).toEqual([]);
});

test('who speaks into one place and then into another has the words of each where they were said', async () => {
  const { runtime, chatId, page, field, hears } = await openTaskField();
  await page.evaluate((id) => location.assign(`#/chat/${id}`), chatId);
  await runtime.call('pane.open', { entry: { id: 'tasks', panel: 'tasks' } });
  await button(page, 'Side pane').click();
  await field.waitFor();
  const chat = new ChatPage(page);
  const speakInto = (place: string) => {
    say(voice(15));
    return button(page.locator(place), 'Dictate').click();
  };
  await speakInto('.task-input');
  await button(page, 'Stop dictation').waitFor();
  await page.waitForTimeout(2000);
  hears('Into the task.');
  await speakInto('.composer');
  await expect.poll(() => field.inputValue()).toBe('Into the task.');
  await button(page, 'Stop dictation').waitFor();
  await page.waitForTimeout(2000);
  hears('Into the chat.');
  await speakInto('.task-input');
  await expect.poll(() => chat.field.inputValue()).toBe('Into the chat.');
  await page.waitForTimeout(2000);
  hears('Again the task.');
  await button(page, 'Stop dictation').click();
  await expect.poll(() => field.inputValue()).toBe('Into the task. Again the task.');
});
