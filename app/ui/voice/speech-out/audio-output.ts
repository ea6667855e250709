import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { endByLimit } from './end-by-limit.ts';

const resumeMs = 500;
/** A piece that is not over by then has lost its output. */
const spareMs = 3000;

/** Gives the function that stops it, after which `onEnd` does not run. */
export type PlayPcm = (samples: Float32Array, sampleRate: number, onEnd: () => void) => Promise<() => void>;

let output: AudioContext | undefined;

/** Pages may start sound only from a press: whoever speaks later calls this in one. */
export async function unlockAudio(): Promise<void> {
  await openOutput().catch(() => {});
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
  function stop(): void {
    line.drop();
    source.onended = null;
    source.stop();
    source.disconnect();
  }
  source.onended = line.end;
  source.start();
  return stop;
};

async function openOutput(): Promise<AudioContext> {
  output ??= new AudioContext();
  if (output.state !== 'running') await waitAtMost(resumeMs, output.resume());
  return output;
}
