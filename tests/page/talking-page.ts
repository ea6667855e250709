import type { PageTalk } from '../../app/ui/voice/talk/free/talk.test-support.ts';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { openPage } from './browser.ts';
import { keepTrack, speakingProfile } from './microphone.ts';
import { runBeside } from './run-beside.ts';

declare const talk: PageTalk;

/** A page that can talk, with a PC that hears and speaks. Every line is answered so. */
export async function talkingPage(answer: string) {
  const company = await talkToModel('chat', { env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine } });
  const { runtime, chatId, model } = company;
  for (const speechModel of [canary, voiceModel, ...turnModels]) plantModel(runtime.data, speechModel);
  await runtime.call('settings.update', {
    voice: { localStt: canary, localTts: voiceModel, ttsVoice: '3' },
    routing: { stt: 'local' },
  });
  model.respond = () => answer;

  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.evaluate(keepTrack);
  await runBeside(page, 'voice/talk/free/talk.test-support.ts');
  await page.evaluate(() => talk.connect());
  return { ...company, page, levels: () => page.evaluate(() => talk.levels()) };
}
