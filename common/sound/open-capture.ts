import { attempt } from '../attempt.ts';
import { waitAtMost } from '../time/wait-at-most.ts';

const scriptBlockFrames = 4096;
const leastBlockFrames = 128;
/** A link that hangs must not keep the person waiting: the script processor needs no file. */
const moduleLimitMs = 2000;
const startLimitMs = 5000;

export type OnSamples = (samples: Float32Array, sampleRate: number) => void;

interface CaptureOptions {
  mediaDevices?: Pick<MediaDevices, 'getUserMedia'>;
  constraints?: MediaTrackConstraints;
  /** The wanted rate; a device may give another. */
  sampleRate?: number;
  onSamples?: OnSamples;
  /** An audio worklet that posts blocks of samples. */
  worklet?: { module: string; name: string };
  blockMs?: number;
  /** Already open, and closed by whoever opened it. */
  stream?: MediaStream;
  /** Tells the desktop app that the page is about to ask. */
  arm?(): unknown;
}

export interface Capture {
  stream: MediaStream;
  close(): void;
}

interface Tap {
  context: AudioContext;
  node: AudioNode;
  stop(): void;
}

/** Opens a microphone, and hands over its sound in blocks. Nothing stays open after a failure. */
export async function openCapture(options: CaptureOptions): Promise<Capture> {
  const { onSamples } = options;
  const making = onSamples && makeTap(onSamples, options, options.sampleRate);
  // Whatever comes of it, it is seen once there is a microphone.
  making?.catch(() => {});
  const stream = await openStream(options).catch((error) => {
    making?.then(closeTap, () => {});
    throw error;
  });
  try {
    const disconnect = making && (await connect(stream, await making, options));
    return {
      stream,
      close() {
        disconnect?.();
        closeOwn(stream, options);
      },
    };
  } catch (error) {
    closeOwn(stream, options);
    throw error;
  }
}

async function openStream({ stream, mediaDevices, constraints, arm }: CaptureOptions): Promise<MediaStream> {
  if (stream) return stream;
  await Promise.resolve()
    .then(arm)
    .catch(() => {});
  if (!mediaDevices) throw new Error('This browser cannot record audio.');
  return mediaDevices.getUserMedia({ audio: constraints ?? true });
}

/** Leads the sound through the tap, and gives what ends that. */
async function connect(stream: MediaStream, made: Tap, options: CaptureOptions): Promise<() => void> {
  let tap = made;
  try {
    let source = attempt(() => tap.context.createMediaStreamSource(stream));
    if (!source && options.onSamples && options.sampleRate) {
      // Some browsers refuse a microphone of another rate than their graph's: then the graph takes the default rate.
      closeTap(tap);
      tap = await makeTap(options.onSamples, options);
    }
    source ??= tap.context.createMediaStreamSource(stream);
    // The graph runs only while it leads somewhere.
    const silence = tap.context.createGain();
    silence.gain.value = 0;
    source.connect(tap.node).connect(silence).connect(tap.context.destination);
    await keepRunning(tap.context);
    const nodes = [source, tap.node, silence];
    return () => {
      for (const node of nodes) node.disconnect();
      closeTap(tap);
    };
  } catch (error) {
    closeTap(tap);
    throw error;
  }
}

/** A browser stops a graph when the PC sleeps or a phone rings, and may not start one that no press asked for. */
async function keepRunning(context: AudioContext): Promise<void> {
  context.onstatechange = () => {
    if (context.state !== 'running' && context.state !== 'closed') context.resume().catch(() => {});
  };
  if (!(await waitAtMost(startLimitMs, context.resume()))) {
    throw new Error('The browser did not start its sound in time.');
  }
}

async function makeTap(onSamples: OnSamples, options: CaptureOptions, sampleRate?: number): Promise<Tap> {
  const context = makeContext(sampleRate);
  const give = (samples: Float32Array) => {
    try {
      onSamples(samples, context.sampleRate);
    } catch (error) {
      console.error('[ostrel] audio block failed', error);
    }
  };
  try {
    return (await workletTap(context, give, options)) ?? scriptTap(context, give);
  } catch (error) {
    void context.close();
    throw error;
  }
}

function makeContext(sampleRate?: number): AudioContext {
  try {
    return new AudioContext({ sampleRate });
  } catch {
    return new AudioContext();
  }
}

async function workletTap(
  context: AudioContext,
  give: (samples: Float32Array) => void,
  { worklet, blockMs }: CaptureOptions,
): Promise<Tap | undefined> {
  if (!worklet || !context.audioWorklet) return undefined;
  const wanted = blockMs ? Math.round((context.sampleRate * blockMs) / 1000) : scriptBlockFrames;
  try {
    if (!(await waitAtMost(moduleLimitMs, context.audioWorklet.addModule(worklet.module)))) {
      throw new Error('The worklet did not load in time.');
    }
    const node = new AudioWorkletNode(context, worklet.name, {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      // Of a device with several channels, any may hold the voice.
      channelCount: 1,
      channelCountMode: 'explicit',
      processorOptions: { blockFrames: Math.max(leastBlockFrames, wanted) },
    });
    node.port.onmessage = ({ data }) => give(data);
    return { context, node, stop: () => (node.port.onmessage = null) };
  } catch (error) {
    console.warn('[ostrel] audio worklet unavailable, using the script processor', error);
    return undefined;
  }
}

function scriptTap(context: AudioContext, give: (samples: Float32Array) => void): Tap {
  const node = context.createScriptProcessor(scriptBlockFrames, 1, 1);
  node.onaudioprocess = ({ inputBuffer }) => give(inputBuffer.getChannelData(0).slice());
  return { context, node, stop: () => (node.onaudioprocess = null) };
}

function closeTap(tap: Tap): void {
  tap.stop();
  if (tap.context.state !== 'closed') void tap.context.close();
}

function closeOwn(stream: MediaStream, options: CaptureOptions): void {
  if (stream === options.stream) return;
  for (const track of stream.getTracks()) track.stop();
}
