import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { audioLimits } from '../../../common/sound/pcm.ts';
import type { WindowReader } from '../../../machine/files/read-window.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';
import type { AudioWindow, DecodedAudio } from './decode-recording.ts';
import type { SoundLayout } from './read-wav.ts';
import { mixDown, pcmLayout, wavLayout } from './read-wav.ts';
import { Resampler } from './resample.ts';

/** A recording up to this size may be held in memory whole. */
export const maxWholeAudioBytes = 32 * mebibyte;
const largeFileHeadBytes = 256 * 1024;
const blockBytes = 4 * mebibyte;

/** Reads and resamples one second at a time, so that neither a high rate nor a long window holds up the runtime. */
export function decodeRawFile(
  path: string,
  kind: 'wav' | 'pcm',
  mime: string,
  { startMs, maxMs }: AudioWindow,
): Promise<DecodedAudio> {
  return withWindowReader(path, async (reader) => {
    const { size } = reader;
    const headBytes = size > maxWholeAudioBytes ? largeFileHeadBytes : size;
    const layout = kind === 'wav' ? wavLayout(await reader.read(0, headBytes), size) : pcmLayout(mime, size);
    const framesOf = (ms: number) => Math.round((ms / 1000) * layout.sampleRate);
    const msOf = (frames: number) => Math.round((frames / layout.sampleRate) * 1000);
    const first = Math.min(layout.frames, framesOf(startMs));
    const end = Math.min(layout.frames, first + framesOf(maxMs));
    const { sampleRate } = audioLimits;
    const resampler = new Resampler(end - first, layout.sampleRate, sampleRate);
    const samples = new Float32Array(resampler.outputLength);
    for (let from = 0; from < samples.length; from += sampleRate) {
      const to = Math.min(samples.length, from + sampleRate);
      const [inputStart, inputEnd] = resampler.inputFor(from, to);
      const input = await readFrames(reader, layout, first + inputStart, inputEnd - inputStart);
      samples.set(resampler.stretch(input, inputStart, from, to), from);
    }
    return { samples, sampleRate, durationMs: msOf(layout.frames), startMs: msOf(first), partial: end < layout.frames };
  }).catch((error) => {
    if (error?.syscall === 'open') throw new OstrelError('not_found', 'The stored recording is missing.');
    throw error;
  });
}

async function readFrames(reader: WindowReader, layout: SoundLayout, first: number, count: number) {
  const frameBytes = layout.channels * layout.sampleBytes;
  const step = Math.floor(blockBytes / frameBytes);
  const samples = new Float32Array(count);
  for (let done = 0; done < count; done += step) {
    const frames = Math.min(step, count - done);
    const block = await reader.read(layout.dataStart + (first + done) * frameBytes, frames * frameBytes);
    if (block.length < frames * frameBytes) throw new Error('the file ended early');
    samples.set(mixDown(block, layout, frames), done);
  }
  return samples;
}
