import { post, postJson, readInput, type Step, TaskFailure } from './ask-job.ts';
import { pastTheEnd, release } from './page-media.ts';

export interface AudioSpec {
  task: 'audio';
  rate: number;
  startMs: number;
  maxMs: number;
  size: number;
  inputBytes: number;
  wholeMs: number;
  /** The beginning can be decoded without the rest. */
  stream: boolean;
  marginMs: number;
  metaMs: number;
  chunkBytes: number;
}

/** Sends a span of a recording as 16-bit mono samples. */
export async function decodeAudio(spec: AudioSpec, step: Step): Promise<void> {
  const { rate, startMs, maxMs } = spec;
  const durationMs = await probeDuration(spec.metaMs);
  const lastByte = lastByteFor(spec, durationMs);
  const isCut = lastByte < spec.size - 1;
  const input = await readInput(0, lastByte);
  step(durationMs === undefined ? 'decode' : 'no-audio');
  const sound = await new OfflineAudioContext(1, 1, rate).decodeAudioData(await input.arrayBuffer());
  if (sound.length === 0) throw new TaskFailure('no-audio');
  step('send');
  const samplesOf = (ms: number) => Math.round((ms * rate) / 1000);
  const first = Math.min(sound.length, samplesOf(startMs));
  const stop = Math.min(sound.length, first + samplesOf(maxMs));
  const perChunk = Math.floor(spec.chunkBytes / 2);
  const channels = Array.from({ length: sound.numberOfChannels }, (_, at) => sound.getChannelData(at));
  for (let from = first; from < stop; from += perChunk) {
    const chunk = mixDown(channels, from, Math.min(stop, from + perChunk));
    await post(`pcm?at=${2 * (from - first)}`, chunk);
  }
  const decodedMs = (sound.length / rate) * 1000;
  await postJson('done', {
    durationMs: Math.round(isCut ? Math.max(decodedMs, durationMs ?? 0) : decodedMs),
    partial: isCut || stop < sound.length,
  });
}

function lastByteFor({ startMs, maxMs, size, inputBytes, wholeMs, stream, marginMs }: AudioSpec, durationMs = 0) {
  const endMs = startMs + maxMs;
  if ((stream ? Math.min(durationMs, endMs) : durationMs) > wholeMs) {
    throw new TaskFailure(stream ? 'too-far' : 'too-long');
  }
  const share = stream && durationMs > endMs + marginMs ? (endMs * 1.1 + marginMs) / durationMs : 1;
  const last = share < 1 ? Math.min(size - 1, Math.ceil(size * share) + 65_536) : size - 1;
  if (last + 1 > inputBytes) throw new TaskFailure('too-large');
  return last;
}

function mixDown(channels: Float32Array[], from: number, to: number): ArrayBuffer {
  const mixed = new DataView(new ArrayBuffer(2 * (to - from)));
  for (let at = from; at < to; at++) {
    let sum = 0;
    for (const channel of channels) sum += channel[at] ?? 0;
    const level = Math.max(-1, Math.min(1, sum / channels.length || 0));
    mixed.setInt16(2 * (at - from), Math.round(level * 32_767), true);
  }
  return mixed.buffer;
}

/** Nothing when the engine does not say in time. */
async function probeDuration(waitMs: number): Promise<number | undefined> {
  const audio = Object.assign(document.createElement('audio'), { muted: true, preload: 'metadata' });
  const heard = new AbortController();
  const { signal } = heard;
  const known = () => (Number.isFinite(audio.duration) && audio.duration > 0 ? audio.duration : undefined);
  try {
    const seconds = await new Promise<number | undefined>((resolve) => {
      const timer = setTimeout(() => resolve(undefined), waitMs);
      signal.addEventListener('abort', () => clearTimeout(timer));
      const onMetadata = () => {
        if (audio.duration === Number.POSITIVE_INFINITY) audio.currentTime = pastTheEnd;
        else resolve(known());
      };
      audio.addEventListener('loadedmetadata', onMetadata, { signal });
      audio.addEventListener('durationchange', () => known() && resolve(known()), { signal });
      audio.addEventListener('seeked', () => resolve(known() ?? audio.currentTime), { signal });
      audio.addEventListener('error', () => resolve(undefined), { signal });
      audio.src = 'video';
    });
    return seconds ? seconds * 1000 : undefined;
  } finally {
    heard.abort();
    release(audio);
  }
}
