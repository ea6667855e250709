import { mebibyte } from '../../../common/sizes.ts';
import { post, postJson, readInput, readSpec, type Step, TaskFailure } from './ask-job.ts';
import { FrameSeeker, type Grid } from './frame-seeker.ts';
import { drawingSurface, encode, eventOf, pastTheEnd, release } from './page-media.ts';
import { type ImageSpec, prepareImage } from './prepare-image.ts';

const darkBelow = 16;

const boxHead = 16;
const maxIndexBytes = 16 * mebibyte;

async function runMediaTask(): Promise<void> {
  let reason = 'decode';
  const step = (next: string) => {
    reason = next;
  };
  try {
    const spec = await readSpec<KeyframesSpec | AudioSpec | ImageSpec>();
    if (spec.task === 'keyframes') await takeKeyframes(spec, step);
    else if (spec.task === 'audio') await decodeAudio(spec, step);
    else if (spec.task === 'image') await prepareImage(spec, step);
    else throw new TaskFailure('decode');
  } catch (error) {
    await postJson('fail', { reason: error instanceof TaskFailure ? error.reason : reason }).catch(() => {});
  }
}

void runMediaTask();

interface AudioSpec {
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
async function decodeAudio(spec: AudioSpec, step: Step): Promise<void> {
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

interface KeyframesSpec {
  task: 'keyframes';
  grid: number;
  quality: number;
  waitMs: number;
  lookMs: number;
  budgetMs: number;
  deadlineMs: number;
  edge: number;
  samples: number;
}

/** Looks at a video in many places; the desktop process says of which it wants the picture. */
async function takeKeyframes(spec: KeyframesSpec, step: Step): Promise<void> {
  const startedAt = performance.now();
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto' });
  document.body.append(video);
  try {
    video.src = 'video';
    await eventOf(video, 'loadedmetadata');
    if (!video.videoWidth || !video.videoHeight) {
      throw new TaskFailure((await hasPictureTrack()) ? 'decode' : 'no-video');
    }
    step('duration');
    const isOpenEnded = !Number.isFinite(video.duration);
    const duration = isOpenEnded ? await findEnd(video) : video.duration;
    if (!(duration > 0)) throw new TaskFailure('duration');
    step('seek');
    const seeker = new FrameSeeker(video, spec, startedAt);
    seeker.uncertain = isOpenEnded;
    const samples = await takeSamples(seeker, duration, spec.samples);
    const { videoWidth: width, videoHeight: height } = video;
    const report = { durationMs: Math.max(1, Math.round(duration * 1000)), width, height, samples };
    const { times } = (await (await postJson('samples', report)).json()) as { times: number[] };
    const scale = Math.min(1, spec.edge / Math.max(width, height));
    const side = (length: number) => Math.max(1, Math.round(length * scale));
    const { canvas, context } = drawingSurface(side(width), side(height));
    for (const time of times) {
      step('seek');
      await seeker.seek(time / 1000);
      context.drawImage(video, 0, 0, canvas.width, canvas.height);
      step('encode');
      await post(`frame?at=${time}`, await encode(canvas, 'image/jpeg', spec.quality), 'image/jpeg');
    }
  } finally {
    release(video);
  }
  await postJson('done', {});
}

/** What a recorder wrote as it went names no length. */
async function findEnd(video: HTMLVideoElement): Promise<number> {
  const found = eventOf(video, 'durationchange', 'seeked');
  video.currentTime = pastTheEnd;
  await found;
  if (video.seeking) await eventOf(video, 'seeked');
  return Number.isFinite(video.duration) ? video.duration : video.currentTime;
}

async function takeSamples(seeker: FrameSeeker, duration: number, most: number) {
  const count = Math.max(1, Math.min(most, Math.floor(duration * 30)));
  const samples: { atMs: number; change: number; dark: boolean }[] = [];
  let previous: Grid | undefined;
  for (let at = 0; at < count; at++) {
    const seconds = (duration * (at + 0.5)) / count;
    const grid = await seeker.seek(seconds);
    const mean = grid.reduce((sum, cell) => sum + cell, 0) / grid.length;
    samples.push({ atMs: Math.round(seconds * 1000), change: changeOf(grid, previous), dark: mean < darkBelow });
    previous = grid;
  }
  return samples;
}

function changeOf(grid: Grid, previous: Grid | undefined): number {
  if (!previous) return 1;
  const total = grid.reduce((sum, cell, at) => sum + Math.abs(cell - (previous[at] ?? 0)), 0);
  return Math.min(1, total / (grid.length * 255));
}

/** Of an MP4 whose picture it cannot decode the engine plays the sound, as if there were nothing else. */
async function hasPictureTrack(): Promise<boolean> {
  for (let at = 0; ; ) {
    const head = await readInput(at, at + boxHead - 1).catch(() => undefined);
    if (head?.size !== boxHead) return false;
    const view = new DataView(await head.arrayBuffer());
    const length = view.getUint32(0) === 1 ? Number(view.getBigUint64(8)) : view.getUint32(0);
    if (length < 8) return false;
    if ((await head.slice(4, 8).text()) === 'moov') {
      const index = await readInput(at, at + Math.min(length, maxIndexBytes) - 1);
      return /hdlr.{8}vide/s.test(await index.text());
    }
    at += length;
  }
}
