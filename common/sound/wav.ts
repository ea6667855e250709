import { audioLimits } from './pcm.ts';

export const wavHeadBytes = 44;

/** A mono 16-bit WAV file of these blocks of PCM. */
export function pcm16Wav(
  blocks: readonly Uint8Array[],
  sampleRate: number = audioLimits.sampleRate,
): Uint8Array<ArrayBuffer> {
  const dataBytes = blocks.reduce((sum, block) => sum + block.length, 0);
  const file = new Uint8Array(wavHeadBytes + dataBytes);
  file.set(wavHead(dataBytes, sampleRate));
  let at = wavHeadBytes;
  for (const block of blocks) {
    file.set(block, at);
    at += block.length;
  }
  return file;
}

/** What stands before so many bytes of mono 16-bit PCM. */
export function wavHead(dataBytes: number, sampleRate: number = audioLimits.sampleRate): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(wavHeadBytes);
  const head = new DataView(bytes.buffer);
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  write(0, 'RIFF');
  head.setUint32(4, wavHeadBytes - 8 + dataBytes, true);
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
  return bytes;
}
