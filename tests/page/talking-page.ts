import { turnModels } from '../../common/models/helper-speech-models.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { openPage } from './browser.ts';
import { keepLevels, keepTrack, speakingProfile } from './microphone.ts';

declare const levels: () => { heard: number; played: number };

/** A chat that can be called, on a PC that hears and, as a rule, speaks. Every line is answered so. */
export async function talkingPage(answer: string, { speaks = true } = {}) {
  const company = await talkToModel('chat', { env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine } });
  const { runtime, chatId, model } = company;
  for (const speechModel of [canary, ...(speaks ? [voiceModel] : []), ...turnModels])
    plantModel(runtime.data, speechModel);
  await runtime.call('settings.update', {
    onboarding: { step: 'done' },
    voice: { localStt: canary, ...(speaks && { localTts: voiceModel, ttsVoice: '3' }) },
    routing: { stt: 'local' },
  });
  model.respond = () => answer;

  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.evaluate(keepTrack + keepLevels);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  return {
    ...company,
    page,
    button,
    levels: () => page.evaluate(() => levels()),
    async callManager(): Promise<void> {
      await button('Call').click();
      await button('Call Manager').click();
    },
  };
}
