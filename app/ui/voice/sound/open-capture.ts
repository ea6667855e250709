const scriptBlockFrames = 4096;
const leastBlockFrames = 128;

export type OnSamples = (samples: Float32Array, sampleRate: number) => void;

interface CaptureOptions {
  mediaDevices?: MediaDevices;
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
  if (!onSamples) {
    const stream = await openStream(options);
    return { stream, close: () => closeOwn(stream, options) };
  }
  const making = makeTap(onSamples, options, options.sampleRate);
  making.catch(() => {});
  const stream = await openStream(options).catch(async (error) => {
    await making.then(closeTap, () => {});
    throw error;
  });
  let tap: Tap | undefined;
  try {
    tap = await making;
    const { tap: used, disconnect } = await connect(stream, tap, onSamples, options);
    tap = used;
    return {
      stream,
      close() {
        disconnect();
        closeOwn(stream, options);
        closeTap(used);
      },
    };
  } catch (error) {
    closeOwn(stream, options);
    if (tap) closeTap(tap);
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

/** Some browsers refuse a microphone of another rate than their graph's: then the graph takes the default rate. */
async function connect(stream: MediaStream, first: Tap, onSamples: OnSamples, options: CaptureOptions) {
  let tap = first;
  let source: MediaStreamAudioSourceNode;
  try {
    source = tap.context.createMediaStreamSource(stream);
  } catch (error) {
    if (!options.sampleRate) throw error;
    closeTap(tap);
    tap = await makeTap(onSamples, options);
    source = tap.context.createMediaStreamSource(stream);
  }
  // The graph runs only while it leads somewhere.
  const silence = tap.context.createGain();
  silence.gain.value = 0;
  source.connect(tap.node).connect(silence).connect(tap.context.destination);
  await tap.context.resume();
  function disconnect(): void {
    for (const node of [source, tap.node, silence]) node.disconnect();
  }
  return { tap, disconnect };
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
    await context.audioWorklet.addModule(worklet.module);
    const node = new AudioWorkletNode(context, worklet.name, {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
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
