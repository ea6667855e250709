declare global {
  /** The longest time that a voice went on while the person spoke, and how long voices were heard and the person spoke in all. */
  var talkedOver: () => { overlapMs: number; heardMs: number; spokenMs: number };
}

/** A script for the page, which listens to its microphones and to all that it plays. */
export const hearBoth = `
  const everyMs = 10;
  const people = [];
  const voices = [];
  const Graph = AudioContext;
  let ears;
  const isLoud = (analyser) => {
    const samples = new Float32Array(analyser.fftSize);
    return () => {
      analyser.getFloatTimeDomainData(samples);
      return samples.some((sample) => Math.abs(sample) > 0.02);
    };
  };
  const listenTo = (stream) => {
    ears ??= new Graph();
    const analyser = new AnalyserNode(ears, { fftSize: 512 });
    connect.call(ears.createMediaStreamSource(stream), analyser);
    return isLoud(analyser);
  };

  const { connect } = AudioNode.prototype;
  const speakers = new Map();
  AudioNode.prototype.connect = function (to, ...rest) {
    if (to instanceof AudioDestinationNode) {
      const { context } = this;
      if (!speakers.has(context)) {
        const analyser = new AnalyserNode(context, { fftSize: 512 });
        const loud = isLoud(analyser);
        speakers.set(context, analyser);
        voices.push(() => context.state === 'running' && loud());
      }
      connect.call(this, speakers.get(context));
    }
    return connect.call(this, to, ...rest);
  };
  const { set, get } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'srcObject');
  Object.defineProperty(HTMLMediaElement.prototype, 'srcObject', {
    get,
    set(stream) {
      set.call(this, stream);
      if (!stream) return;
      const loud = listenTo(stream);
      voices.push(() => !this.muted && loud());
    },
  });
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await open(wanted);
    people.push(listenTo(stream));
    return stream;
  };

  let [overlapMs, heardMs, spokenMs, since, last] = [0, 0, 0, undefined, performance.now()];
  setInterval(() => {
    const now = performance.now();
    const isHeard = voices.map((loud) => loud()).some(Boolean);
    const isSpoken = people.map((loud) => loud()).some(Boolean);
    const isBoth = isHeard && isSpoken;
    if (isHeard) heardMs += now - last;
    if (isSpoken) spokenMs += now - last;
    since = isBoth ? (since ?? last) : undefined;
    if (isBoth) overlapMs = Math.max(overlapMs, now - since);
    last = now;
  }, everyMs);
  talkedOver = () => ({ overlapMs, heardMs, spokenMs });
`;
