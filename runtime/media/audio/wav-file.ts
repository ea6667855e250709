import { pcm16Bytes } from '../../../common/sound/pcm.ts';
import { pcm16Wav } from '../../../common/sound/wav.ts';

export function wavFile(blocks: readonly Uint8Array[], sampleRate?: number): Buffer {
  return Buffer.from(pcm16Wav(blocks, sampleRate).buffer);
}

export function soundFile(samples: ArrayLike<number>, sampleRate: number): Buffer {
  return wavFile([pcm16Bytes(samples)], sampleRate);
}
