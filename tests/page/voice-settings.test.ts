import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Speech } from '../../app/ui/voice/speech-out/speech-out.test-support.ts';
import { launchRuntime } from '../support/runtime.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { newProfile, openPage } from './browser.ts';
import { button, choose } from './models-page.ts';
import { runBeside } from './run-beside.ts';

declare const speech: Speech;

function voices() {
  const list = [
    { name: 'Anna', lang: 'de-DE' },
    { name: 'Tom', lang: 'en-GB' },
  ];
  speechSynthesis.getVoices = () => list as SpeechSynthesisVoice[];
}

async function openSettings() {
  const runtime = await launchRuntime({ env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine } });
  for (const model of [canary, voiceModel]) plantModel(runtime.data, model);
  await runtime.call('settings.update', {
    profile: { language: 'de-AT' },
    voice: { localTts: voiceModel, ttsVoice: '3', vocabulary: ['Ostrava', 'kunze'] },
  });
  return runtime;
}

const speak = (page: Page, text: string) => page.evaluate((line) => speech.speak(line), text);

test('the person chooses a voice for this device, teaches words, and removes a speech model', async () => {
  const runtime = await openSettings();
  const profile = await newProfile();
  await profile.addInitScript(voices);
  const page = await openPage(runtime, { route: '/settings/models', profile });
  const row = (text: string) => page.locator('.setting', { hasText: text }).last();
  await choose(page, 'Reading voice', 'Anna');
  await page.reload();
  await expect.poll(() => page.getByRole('combobox', { name: 'Reading voice' }).textContent()).toContain('Anna');

  await button(row('Learned words (2)'), 'Edit').click();
  await page.getByRole('textbox', { name: 'Term' }).fill(' Kunze ');
  await page.keyboard.press('Enter');
  await button(page, 'Remove Ostrava').click();
  const stored = async () => (await runtime.call('settings.get')).voice;
  await expect.poll(async () => (await stored()).vocabulary).toEqual(['Kunze']);
  await button(page, 'Done').click();

  await row('Supertonic 3').getByText('In use').waitFor();
  await button(row('Supertonic 3'), 'Remove').click();
  await button(page.getByRole('dialog'), 'Remove').click();
  await expect.poll(() => page.locator('#settings-speech-models').textContent()).not.toContain('Supertonic');
  expect((await stored()).localTts).toBeFalsy();
});

test("a reply is heard in the PC's voice, piece by piece, and without a voice it stays text", async () => {
  const runtime = await openSettings();
  const page = await openPage(runtime, { route: '/settings/models' });
  await runBeside(page, 'voice/speech-out/speech-out.test-support.ts');
  await page.evaluate(() => speech.connect());

  const [first, second] = ['The report is in the folder.', 'I sent it to Ann as well.'];
  const { sounds, cannotSpeak } = await speak(page, `${first} ${second}`);
  expect(cannotSpeak).toBe(false);
  expect(sounds.map(({ ms }) => ms)).toEqual([10 * first.length, 10 * second.length]);
  for (const { level } of sounds) expect(level).toBeCloseTo(0.3, 2);

  await runtime.call('voice.removeLocal', { id: voiceModel });
  expect(await speak(page, 'Nobody reads this aloud.')).toMatchObject({ sounds: [], cannotSpeak: true });
});

test("in the phone's app, the phone speaks for a page that has no voices", async () => {
  const page = await (await newProfile()).newPage();
  await page.evaluate(() => {
    const port: NonNullable<typeof globalThis.tamselPhone> & { asked: unknown[] } = {
      asked: [],
      postMessage(json) {
        const { t, id, ...line } = JSON.parse(json);
        if (t !== 'speak') return;
        this.asked.push(line);
        for (const done of ['line-0', id]) this.onmessage?.({ data: JSON.stringify({ t: 'speechDone', id: done }) });
      },
    };
    globalThis.tamselPhone = port;
    speechSynthesis.getVoices = () => [];
  });
  await runBeside(page, 'voice/speech-out/speech-out.test-support.ts');
  await page.evaluate(() => speech.startNativePort());
  expect(await speak(page, 'Good morning.')).toMatchObject({ cannotSpeak: false });
  expect(await page.evaluate(() => Reflect.get(globalThis.tamselPhone ?? {}, 'asked'))).toEqual([
    { text: 'Good morning.' },
  ]);
});
