import { mebibyte } from '../../../common/sizes.ts';
import { post, postJson, readInput, type Step, TaskFailure } from './ask-job.ts';
import { FrameSeeker, type Grid } from './frame-seeker.ts';
import { drawingSurface, encode, eventOf, pastTheEnd, release } from './page-media.ts';

export interface KeyframesSpec {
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

const darkBelow = 16;

/** Looks at a video in many places; the desktop process says of which it wants the picture. */
export async function takeKeyframes(spec: KeyframesSpec, step: Step): Promise<void> {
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

const boxHead = 16;
const maxIndexBytes = 16 * mebibyte;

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
