import { audioLimits, pcm16Bytes } from './pcm.ts';

/** A mono 16-bit WAV file of these blocks of PCM. */
export function pcm16Wav(blocks: readonly Uint8Array[], sampleRate: number = audioLimits.sampleRate): Buffer {
  const dataBytes = blocks.reduce((sum, block) => sum + block.length, 0);
  const head = Buffer.alloc(44);
  head.write('RIFF');
  head.writeUInt32LE(36 + dataBytes, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(sampleRate, 24);
  head.writeUInt32LE(sampleRate * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write('data', 36);
  head.writeUInt32LE(dataBytes, 40);
  return Buffer.concat([head, ...blocks]);
}

export function floatWav(samples: Float32Array, sampleRate: number): Buffer {
  return pcm16Wav([pcm16Bytes(samples)], sampleRate);
}
