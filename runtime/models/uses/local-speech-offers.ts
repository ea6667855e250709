import { availableParallelism, freemem, totalmem } from 'node:os';
import type { Hardware, SpeechModelOffer } from '../../../common/models/speech-model-offers.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Services } from '../../services.ts';

export function hardwareFacts(): Hardware {
  const inMb = (bytes: number) => Math.round(bytes / mebibyte);
  return { totalRamMb: inMb(totalmem()), freeRamMb: inMb(freemem()), cpuCores: availableParallelism() };
}

/** The local voice that speaks, or would once it is downloaded. */
export function localVoiceOffer(services: Services): SpeechModelOffer | undefined {
  const voices = services.localSpeech.offers().filter(({ purpose }) => purpose === 'tts');
  const downloaded = voices.filter(({ installed }) => installed);
  const { localTts } = services.settings.get().voice;
  return (
    downloaded.find(({ id }) => id === localTts) ??
    downloaded[0] ??
    voices.find(({ recommended }) => recommended) ??
    voices[0]
  );
}
