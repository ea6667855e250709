import { audioLimits } from './pcm.ts';

const headBytes = 44;

/** A mono 16-bit WAV file of these blocks of PCM. */
export function pcm16Wav(
  blocks: readonly Uint8Array[],
  sampleRate: number = audioLimits.sampleRate,
): Uint8Array<ArrayBuffer> {
  const dataBytes = blocks.reduce((sum, block) => sum + block.length, 0);
  const file = new Uint8Array(headBytes + dataBytes);
  const head = new DataView(file.buffer);
  const write = (at: number, text: string) => file.set(new TextEncoder().encode(text), at);
  write(0, 'RIFF');
  head.setUint32(4, headBytes - 8 + dataBytes, true);
  write(8, 'WAVEfmt ');
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, sampleRate, true);
  head.setUint32(28, sampleRate * 2, true);
  head.setUint16(32, 2, true);
  head.setUint16(34, 16, true);
  write(36, 'data');
  head.setUint32(40, dataBytes, true);
  let at = headBytes;
  for (const block of blocks) {
    file.set(block, at);
    at += block.length;
  }
  return file;
}
