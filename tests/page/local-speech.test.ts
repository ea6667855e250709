import type { ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { localSpeechModel } from '../../common/models/helper-speech-models.ts';
import { modelUseTexts } from '../../common/models/model-uses.ts';
import { toneWav } from '../../runtime/media/audio/audio.test-support.ts';
import { launchRuntime } from '../support/runtime.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { standInSite } from '../support/stand-in-site.ts';
import { openPage } from './browser.ts';
import { button } from './models-page.ts';

test('a speech model is downloaded from its row, and a downloaded one is put to use and hears', async () => {
  const site = await standInSite();
  const runtime = await launchRuntime({
    env: { TAMSEL_SPEECH_MODELS: site.url, TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine },
  });
  plantModel(runtime.data, canary);
  const { path } = localSpeechModel(voiceModel)!.download;
  const answering = new Promise<ServerResponse>((resolve) => {
    site.pages[`/${path}`] = resolve;
  });
  const page = await openPage(runtime, { route: '/settings/models' });
  await button(page, 'Advanced').click();
  const rowOf = (use: keyof typeof modelUseTexts) =>
    page.locator('.use-choice', {
      has: page.getByRole('combobox', { name: `${modelUseTexts[use].label}: provider`, exact: true }),
    });

  await button(rowOf('tts'), 'Download').click();
  const response = await answering;
  await page.getByText('Downloading 0 % · Supertonic 3').first().waitFor();
  response.end('cut off');
  await page
    .locator('#settings-uses')
    .getByText('The download of Supertonic 3 stopped before it finished.')
    .first()
    .waitFor();

  await button(rowOf('stt'), 'Use').click();
  await rowOf('stt').getByText('Canary 180M Flash').waitFor();
  const { id: fileId } = await runtime.call('files.upload', {
    name: 'a.wav',
    dataBase64: toneWav(500).toString('base64'),
  });
  expect(await runtime.call('voice.transcribe', { fileId })).toMatchObject({
    by: 'local',
    text: expect.stringMatching(/^Heard/),
  });
});
