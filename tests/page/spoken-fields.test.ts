import { expect, test } from 'vitest';
import { transcriptionProvider, transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { openPage } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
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
  const page = await openPage(runtime, { route: '/tasks', profile: await speakingProfile() });
  const field = page.getByRole('textbox', { name: 'New task' });
  return {
    runtime,
    provider,
    page,
    field,
    hears: (text: string) => provider.answer(transcriptions, { json: { text } }),
    async speak() {
      say(voice(4));
      await button(page, 'Dictate').click();
      await button(page, 'Stop dictation').waitFor();
      await page.waitForTimeout(4000);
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
  await button(page, 'Give').click();
  await page.getByText(/^Dictation not transcribed · .*The recording is kept\.$/).waitFor();
  expect(await field.inputValue()).toBe('Today: Feed the cat.');
  await page.reload();
  hears('Call the roofer.');
  await button(page, 'Transcribe again').click();
  await expect.poll(() => field.inputValue()).toBe('Today: Feed the cat. Call the roofer.');
  expect(provider.posts).toHaveLength(3);
  await expect.poll(() => page.evaluate(keptSpeech)).toEqual([]);
});
