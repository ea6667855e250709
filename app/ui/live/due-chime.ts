const notes = [880, 1175];
const noteSeconds = 0.18;
const loudness = 0.12;

/** Two short notes: a reminder is to be heard over what the person is looking at. */
export function playDueChime(): void {
  if (!('AudioContext' in globalThis)) return;
  const context = new AudioContext();
  const sounds = notes.map((frequency, place) => {
    const [from, to] = [place * noteSeconds, (place + 2) * noteSeconds].map((at) => context.currentTime + at) as [
      number,
      number,
    ];
    const volume = new GainNode(context, { gain: loudness });
    // Without it, each would end with a click.
    volume.gain.setValueAtTime(loudness, from).exponentialRampToValueAtTime(0.001, to);
    const sound = new OscillatorNode(context, { frequency });
    sound.connect(volume).connect(context.destination);
    sound.start(from);
    sound.stop(to);
    return sound;
  });
  sounds.at(-1)?.addEventListener('ended', () => void context.close());
}
