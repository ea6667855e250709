import type { BrowserContextOptions } from 'playwright-core';
import { expect, test } from 'vitest';
import { transcriptionProvider, transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { phoneScreen } from './browser.ts';
import { say, silence, speakingProfile, voice } from './microphone.ts';
import { openScriptedChat, uiFences } from './scripted-chat.ts';

const film = `${process.cwd()}/runtime/media/samples/film.webm`;

async function openSpeaker(screen?: BrowserContextOptions) {
  const chat = await openScriptedChat(screen, (options) => speakingProfile(options));
  const provider = await transcriptionProvider();
  const { runtime } = chat;
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: provider.baseUrl, apiKey: provider.key });
  const hearing = async () => (await runtime.call('models.uses')).find(({ use }) => use === 'stt')?.state;
  await expect.poll(hearing).toBe('ready');
  return { ...chat, provider };
}

test('a script follows the voice that reads it, until hearing fails, which leaves the recording alone', async () => {
  const { page, provider, button, agentWrites, told } = await openSpeaker();
  const script = Array.from({ length: 40 }, (_, line) => `Line ${line} is about the roof.`).join('\n\n');
  provider.answer(
    transcriptions,
    { json: { text: 'line 0 is about the roof line 1 is about' } },
    { status: 400, json: { error: { message: 'Too loud.' } } },
  );
  say(voice(2), silence(0.5), voice(2), silence(60));
  await agentWrites(uiFences({ type: 'record', mode: 'audio', script }));
  await button('Start microphone').click();
  await button('Record').click();
  await page.getByText('line 0 is about the roof line 1 is about').waitFor();
  const marked = () => page.evaluate(() => [...(CSS.highlights.get('prompter-heard') ?? [])].join());
  expect(await marked()).toBe('about');
  await expect.poll(() => provider.posts.length).toBe(2);
  // It goes on by itself, and in place of what was heard stands why.
  await expect.poll(marked).toBe('');
  expect(await button('Faster').isDisabled()).toBe(false);
  await page.getByText('line 0 is about the roof line 1 is about').waitFor({ state: 'detached' });
  await page.getByText(/^0:(0[89]|[1-5]\d)/).waitFor();
  expect(provider.posts).toHaveLength(2);
  await button('Stop').click();
  await button('Send').click();
  await expect.poll(told).toMatch(/Recorded 0:\d\d/);
});

test('a voice-over lasts as long as its video, and outlives the page', async () => {
  const { page, runtime, chatId, button, agentWrites, told } = await openSpeaker(phoneScreen);
  say(voice(30));
  const cues = [{ text: 'This is our film.', start: 0, end: 1 }];
  await agentWrites(uiFences({ type: 'record', mode: 'audio', video: film, cues, script: 'Speak of the valley.' }));
  await page.getByText('Lines to speak').waitFor();
  await page.getByLabel('Script').getByText('Speak of the valley.').waitFor();
  await button('Start microphone').click();
  await button('Record').click();
  await page.getByLabel('Starts in 2').waitFor();
  await button('Cancel').click();
  await button('Start microphone').click();
  await button('Record').click();
  await page.getByText('from the first frame of the video').waitFor();
  expect([...(await seriousProblems(page)), ...(await smallTouchTargets(page, '.voice-over'))]).toEqual([]);
  await page.reload();
  await button('Resume unsent recording').click();
  await button('Send').click();
  await expect.poll(told).toContain('Recorded 0:0');
  const files = (await runtime.call('messages.list', { conversationId: chatId })).flatMap(
    ({ attachments = [] }) => attachments,
  );
  expect(files).toMatchObject([{ name: expect.stringMatching(/^voice-over-.*\.wav$/), mime: 'audio/wav' }]);
  const fileIds = files.map(({ fileId }) => fileId);
  const length = async () => (await runtime.call('media.list', { fileIds }))[0]?.durationMs ?? 0;
  // The video's second, and a moment for the last word.
  await expect.poll(length).toBeGreaterThan(1600);
  expect(await length()).toBeLessThan(5000);
});
