import { expect, test } from 'vitest';
import { say, silence } from './microphone.ts';
import { openVoicePage } from './voice-page.ts';

test('two people hear each other, also when an answer between their windows got lost', async () => {
  const page = await openVoicePage();
  await page.mouse.click(1, 1);
  const heard = await page.evaluate(async () => {
    const context = new AudioContext();
    const sounds: HTMLAudioElement[] = [];
    globalThis.Audio = class extends Audio {
      constructor() {
        super();
        sounds.push(this);
      }
    };
    const sent: string[] = [];
    const heardIds = new Set<string>();
    const ids = ['ann/device:pc', 'ben/device:pc'];
    const meshes = new Map(ids.map((id, place) => [id, open(id, 500 * (place + 1))]));

    function open(me: string, frequency: number) {
      const tone = new OscillatorNode(context, { frequency });
      const out = new MediaStreamAudioDestinationNode(context);
      tone.connect(out);
      tone.start();
      return new voiceGround.CallMesh({
        iceServers: [],
        microphone: async () => out.stream.getAudioTracks()[0],
        async send(to, signal) {
          const isLost = signal.op === 'answer' && !sent.includes('answer');
          sent.push(signal.op);
          if (!isLost) meshes.get(to)?.receive(me, signal);
        },
        othersSpeak() {},
        hears: (id, on) => on && heardIds.add(id),
        misses() {},
      });
    }

    /** The loudest frequency of what is played. */
    async function pitch(sound: HTMLAudioElement): Promise<number> {
      const ear = new AnalyserNode(context, { fftSize: 4096 });
      context.createMediaStreamSource(sound.srcObject as MediaStream).connect(ear);
      const powers = new Float32Array(ear.frequencyBinCount);
      for (;;) {
        await new Promise((done) => setTimeout(done, 100));
        ear.getFloatFrequencyData(powers);
        const loudest = Math.max(...powers);
        if (loudest > -60) return (powers.indexOf(loudest) * context.sampleRate) / ear.fftSize;
      }
    }

    for (const [id, mesh] of meshes) mesh.update(id, ids);
    const playing = () => sounds.filter(({ srcObject }) => srcObject);
    while (sent.filter((op) => op === 'answer').length < 2 || playing().length < 2)
      await new Promise((done) => setTimeout(done, 100));
    const pitches = await Promise.all(playing().map(pitch));
    for (const mesh of meshes.values()) mesh.close();
    return {
      sent,
      heardIds: [...heardIds].sort(),
      pitches: pitches.sort((a, b) => a - b),
      stillPlaying: playing().length,
    };
  });
  const wished = [500, 1000].map((hz) => expect.closeTo(hz, -2));
  expect(heard).toMatchObject({ heardIds: ['ann/device:pc', 'ben/device:pc'], pitches: wished, stillPlaying: 0 });
  // Only one side makes offers, so that they never cross.
  expect(heard.sent.slice(0, 5).sort()).toEqual(['answer', 'answer', 'hello', 'offer', 'offer']);
});

test("a colleague hears a window's live voice with its person, from when there is one", async () => {
  say(silence(1));
  const page = await openVoicePage();
  await page.mouse.click(1, 1);
  const heard = await page.evaluate(async () => {
    const outlet = new voiceGround.VoiceOutlet();
    const output = outlet.context;
    const voice = new OscillatorNode(output, { frequency: 1500 });
    voice.connect(outlet.forOthers);
    voice.start();
    const sound = await voiceGround.WindowSound.open();
    const alone = sound?.track();
    const track = await new Promise<MediaStreamTrack>((resolve) => {
      if (sound) sound.changed = resolve;
      voiceGround.voiceSound.value = outlet.forOthers.stream;
    });
    const ear = new AnalyserNode(output, { fftSize: 4096 });
    output.createMediaStreamSource(new MediaStream([track])).connect(ear);
    const powers = new Float32Array(ear.frequencyBinCount);
    while (Math.max(...powers) < -60 || powers.every((power) => power === 0)) {
      await new Promise((done) => setTimeout(done, 50));
      ear.getFloatFrequencyData(powers);
    }
    const hz = (powers.indexOf(Math.max(...powers)) * output.sampleRate) / ear.fftSize;
    sound?.close();
    return { hz, isPersons: alone !== track, stillOpen: alone?.readyState };
  });
  expect(heard).toEqual({ hz: expect.closeTo(1500, -2), isPersons: true, stillOpen: 'ended' });
});
