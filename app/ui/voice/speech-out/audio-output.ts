import { clamp } from '../../../../common/clamp.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { endByLimit } from './end-by-limit.ts';

const resumeMs = 500;
/** A piece that is not over by then has lost its output. */
const spareMs = 3000;

/** Gives the function that stops it, after which `onEnd` does not run. It says which part was heard, from 0 to 1. */
export type PlayPcm = (samples: Float32Array, sampleRate: number, onEnd: () => void) => Promise<() => number>;

let output: AudioContext | undefined;
let pause: { over: Promise<void>; end(): void } | undefined;

/** The graph that plays it all. */
export function speechOutput(): AudioContext {
  output ??= new AudioContext();
  return output;
}

/** Pages may start sound only from a press: whoever speaks later calls this in one. */
export async function unlockAudio(): Promise<void> {
  await openOutput().catch(() => {});
}

/** Sound stands still, and goes on where it was. */
export function pauseOutput(on: boolean): void {
  if (on === (pause !== undefined)) return;
  if (on) {
    let end = () => {};
    const over = new Promise<void>((resolve) => (end = resolve));
    pause = { over, end };
    void output?.suspend();
  } else {
    pause?.end();
    pause = undefined;
    void output?.resume();
  }
}

export const playPcm: PlayPcm = async (samples, sampleRate, onEnd) => {
  const context = await openOutput();
  if (context.state !== 'running') throw new Error('audio output is not allowed yet');
  const buffer = context.createBuffer(1, samples.length, sampleRate);
  buffer.getChannelData(0).set(samples);
  const source = new AudioBufferSourceNode(context, { buffer });
  source.connect(context.destination);
  const line = endByLimit(buffer.duration * 1000 + spareMs, () => {
    stop();
    onEnd();
  });
  const startedAt = context.currentTime + (context.outputLatency || 0);
  function stop(): number {
    line.drop();
    source.onended = null;
    source.stop();
    source.disconnect();
    return clamp((context.currentTime - startedAt) / buffer.duration, 0, 1);
  }
  source.onended = line.end;
  source.start();
  return stop;
};

async function openOutput(): Promise<AudioContext> {
  const context = speechOutput();
  do {
    await pause?.over;
    if (context.state !== 'running') await waitAtMost(resumeMs, context.resume());
  } while (pause);
  return context;
}
