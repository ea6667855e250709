import { pcmRate } from '../../../../common/sound/pcm.ts';
import { wavHead } from '../../../../common/sound/wav.ts';
import type { KeptTake } from '../../data/storage/take-store.ts';
import { finishWebm } from './finish-webm.ts';
import { pcmType } from './wav-recorder.ts';

/** Makes one file of a recording's parts, however it ended, which can be played and sought in. */
export async function finishTake({ parts, mime, seconds }: KeptTake): Promise<{ blob: Blob; seconds: number }> {
  const [first] = parts;
  if (first instanceof File) return { blob: first, seconds };
  const blob = new Blob([...parts], { type: mime });
  if (first?.type.startsWith(pcmType)) {
    const rate = pcmRate(first.type);
    return { blob: new Blob([wavHead(blob.size, rate), blob], { type: mime }), seconds: blob.size / 2 / rate };
  }
  const finished = mime.includes('webm') ? await finishWebm(blob) : { blob };
  return { blob: finished.blob, seconds: finished.seconds ?? seconds };
}
