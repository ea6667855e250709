import { attempt } from '../../../common/attempt.ts';
import { leastVoiceMs, VoiceMeter } from '../../../common/sound/speech-ms.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { mixDown, wavLayout } from './read-wav.ts';

const samplesPerRound = 2 ** 18;

/** No answer for bytes that cannot be read as WAV. Lets other work run meanwhile. */
export async function hasVoice(wav: Uint8Array): Promise<boolean | undefined> {
  const layout = attempt(() => wavLayout(wav));
  if (!layout) return undefined;
  const meter = new VoiceMeter(layout.sampleRate);
  const step = Math.ceil(samplesPerRound / layout.channels);
  for (let frame = 0; frame < layout.frames; frame += step) {
    const bytes = wav.subarray(layout.dataStart + frame * layout.channels * layout.sampleBytes);
    meter.add(mixDown(bytes, layout, Math.min(step, layout.frames - frame)));
    await nextRound();
  }
  return meter.voicedMs() >= leastVoiceMs;
}
