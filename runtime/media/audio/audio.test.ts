import { expect, test, vi } from 'vitest';
import { errorText } from '../../../common/errors.ts';
import { pcm16Bytes } from '../../../common/sound/pcm.ts';
import { VoiceMeter } from '../../../common/sound/speech-ms.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { damaged, sample } from '../samples.test-support.ts';
import { readWav, tone, wavOf, withChunks } from './audio.test-support.ts';
import { decodeRecording } from './decode-recording.ts';
import { hasVoice } from './has-voice.ts';
import { needsDesktopText } from './hearing-check.ts';
import { resample } from './resample.ts';
import { soundFile } from './wav-file.ts';

const furthest = (a: Float32Array, b: Float32Array) =>
  a.reduce((most, sample, at) => Math.max(most, Math.abs(sample - (b[at] ?? 9))), 0);

test.each(['u8', 's24le', 's32le', 'f32le'])("ffmpeg's %s stereo reads as the mean of its channels", (codec) => {
  const { samples, sampleRate } = readWav(sample(`stereo-${codec}.wav`));
  const mean = tone(0.02, { rate: 22_050 }).map((left) => left / 2);
  expect([sampleRate, samples.length]).toEqual([22_050, 441]);
  expect(furthest(samples, mean)).toBeLessThan(codec === 'u8' ? 0.01 : 1e-6);
});

test.each([
  [sample('sound.mp3'), 'not a WAV file'],
  [sample('stereo-f64le.wav'), 'unsupported WAV encoding (format 3, 64 bit)'],
  [wavOf(Buffer.alloc(4), { channels: 0 }), 'a WAV file without audio'],
  [wavOf(Buffer.alloc(4), { rate: 1 }), 'unsupported WAV sample rate 1'],
])('a file that cannot be read says why (%#)', (bytes, why) => expect(() => readWav(bytes)).toThrow(why));

test('samples survive writing, an odd chunk and a cut in the middle of a frame', () => {
  const wav = withChunks(soundFile(Float32Array.of(-1, 2, Number.NaN, 0.5), 8000), 3);
  expect([...readWav(wav.subarray(0, -1)).samples]).toEqual([-1, 32_767 / 32_768, 0]);
});

test('resampling keeps what the new rate can hold, and drops what it cannot', () => {
  const inner = (hz: number) => resample(tone(0.1, { rate: 48_000, hz }), 48_000, 16_000).subarray(50, -50);
  expect(furthest(inner(440), tone(0.1).subarray(50))).toBeLessThan(0.002);
  expect(furthest(inner(12_000), new Float32Array(1600))).toBeLessThan(0.005);
});

test('voice is what stands out: not silence, not a quiet hum, not a click', async () => {
  const hum = tone(1, { hz: 50 }).map((loud) => loud / 20);
  const withWord = (seconds: number) => hum.map((level, at) => level + (at < seconds * 16_000 ? Math.sin(at) / 50 : 0));
  const voicedMs = (seconds: number) => {
    const meter = new VoiceMeter(16_000);
    meter.add(tone(seconds));
    return meter.voicedMs();
  };
  expect([voicedMs(1), voicedMs(0.02)]).toEqual([992, 0]);
  const wavs = [new Float32Array(16_000), hum, withWord(0.1), withWord(0.3)].map((one) => soundFile(one, 16_000));
  expect(await Promise.all([...wavs, sample('sound.mp3')].map(hasVoice))).toEqual([
    false,
    false,
    false,
    true,
    undefined,
  ]);
});

test('a window decoded second by second is the window resampled whole', async () => {
  const services = await testServices();
  const wav = soundFile(tone(4, { rate: 44_100 }), 44_100);
  const { id } = await services.files.put(wav);
  const { samples, ...facts } = await decodeRecording(services, id, { startMs: 1000, maxMs: 2500 });
  expect(facts).toEqual({ sampleRate: 16_000, durationMs: 4000, startMs: 1000, partial: true });
  expect(furthest(resample(readWav(wav).samples.subarray(44_100, 154_350), 44_100, 16_000), samples)).toBe(0);
  expect(await decodeRecording(services, id, { startMs: 9000 })).toMatchObject({
    samples: { length: 0 },
    partial: false,
  });
});

test('what the runtime cannot decode goes to the host, once for all who wait, or is refused', async () => {
  const services = await testServices();
  const mp3 = await services.files.put(sample('sound.mp3'));
  const wav = await services.files.put(sample('stereo-f64le.wav'));
  const decodes = () => Promise.all([mp3, mp3, wav].map(({ id }) => decodeRecording(services, id).catch(errorText)));
  expect((await decodes()).slice(1)).toEqual([
    needsDesktopText,
    'This recording cannot be read (unsupported WAV encoding (format 3, 64 bit)).',
  ]);
  const audio = vi.fn(async () => ({ pcm: pcm16Bytes([-1]), durationMs: 7, startMs: 0, partial: false }));
  services.host.media = { audio };
  expect(await decodes()).toMatchObject(Array(3).fill({ samples: Float32Array.of(-1), durationMs: 7 }));
  expect(audio).toHaveBeenCalledTimes(2);
});

test('a cut-off or bit-flipped file gives sound or one of the worded refusals', () => {
  for (const bytes of [...damaged(sample('stereo-f32le.wav'), 400), ...damaged(sample('stereo-s24le.wav'), 400)]) {
    try {
      expect(readWav(bytes).samples.every((level) => Math.abs(level) <= 1)).toBe(true);
    } catch (error) {
      expect(errorText(error)).toMatch(/WAV/);
    }
  }
});
