import type { Sound } from '../../../common/sound/pcm.ts';
import { mixDown, wavLayout } from './read-wav.ts';
import { soundFile, wavFile } from './wav-file.ts';

export function readWav(bytes: Uint8Array): Sound {
  const layout = wavLayout(bytes);
  return { samples: mixDown(bytes.subarray(layout.dataStart), layout, layout.frames), sampleRate: layout.sampleRate };
}

/** A tone, which counts as voice. */
export function tone(seconds: number, { rate = 16_000, hz = 440 } = {}): Float32Array {
  const samples = new Float32Array(seconds * rate);
  for (let at = 0; at < samples.length; at++) samples[at] = 0.5 * Math.sin((2 * Math.PI * hz * at) / rate);
  return samples;
}

/** Recordings of different pitches are different files. */
export function toneWav(hz = 440, seconds = 0.5): Buffer {
  return soundFile(tone(seconds, { hz }), 16_000);
}

/** A WAV file whose header says what the test likes. */
export function wavOf(data: Uint8Array, { tag = 1, channels = 1, rate = 16_000, bits = 16 } = {}): Buffer {
  const wav = wavFile([data], rate);
  wav.writeUInt16LE(tag, 20);
  wav.writeUInt16LE(channels, 22);
  wav.writeUInt16LE(bits, 34);
  return wav;
}

/** The same file with so many chunks of this size before its format. */
export function withChunks(wav: Buffer, size: number, count = 1): Buffer {
  const chunk = Buffer.alloc(8 + size + (size % 2));
  chunk.write('junk');
  chunk.writeUInt32LE(size, 4);
  return Buffer.concat([wav.subarray(0, 12), Buffer.alloc(chunk.length * count, chunk), wav.subarray(12)]);
}
