const sampleRate = 8000;
const cycleSeconds = 3;
const bursts = [
  [0, 0.4],
  [0.6, 1],
] as const;
const tones = [440, 480];
const loudness = 0.08;
/** Without it, each burst would begin and end with a click. */
const edgeSeconds = 0.03;

let ringing: AudioContext | undefined;

export function startRingTone(): void {
  if (ringing || !('AudioContext' in globalThis)) return;
  const context = new AudioContext();
  ringing = context;
  const buffer = context.createBuffer(1, cycleSeconds * sampleRate, sampleRate);
  buffer.getChannelData(0).set(ringCycle());
  const sound = new AudioBufferSourceNode(context, { buffer, loop: true });
  sound.connect(context.destination);
  sound.start();
  // A page that nobody has pressed anything in yet stays silent.
  context.resume().catch(() => {});
}

export function stopRingTone(): void {
  void ringing?.close();
  ringing = undefined;
}

function ringCycle(): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: cycleSeconds * sampleRate }, (_, at) => {
    const time = at / sampleRate;
    const edge = Math.max(...bursts.map(([from, to]) => Math.min(time - from, to - time)));
    const sound = tones.reduce((sum, hz) => sum + Math.sin(2 * Math.PI * hz * time), 0);
    return loudness * sound * Math.min(1, Math.max(0, edge / edgeSeconds));
  });
}
