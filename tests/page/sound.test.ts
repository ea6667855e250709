import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { keepTrack, say, silence, voice } from './microphone.ts';
import { openVoicePage } from './voice-page.ts';

/** What the page's microphone gives in its first seconds, and what stays open afterwards. */
function listen(page: Page, seconds: number) {
  return page.evaluate(async (wanted) => {
    const blocks: Float32Array[] = [];
    const rates = new Set<number>();
    let heardEnough = () => {};
    const enough = new Promise<void>((resolve) => (heardEnough = resolve));
    const { stream, close } = await voiceGround.openMicrophone(
      'recording',
      (samples, rate) => {
        rates.add(rate);
        blocks.push(samples);
        if (blocks.reduce((sum, { length }) => sum + length, 0) >= wanted * rate) heardEnough();
      },
      { sampleRate: 16_000, blockMs: 32, plain: true },
    );
    await enough;
    close();
    const [rate = 0] = rates;
    return {
      rates: [...rates],
      lengths: [...new Set(blocks.map(({ length }) => length))],
      voiceMs: voiceGround.speechMs(Float32Array.from(blocks.flatMap((block) => [...block])), rate),
      openTracks: stream.getTracks().filter(({ readyState }) => readyState === 'live').length,
    };
  }, seconds);
}

test('each opening of the microphone gives what is said, in blocks of 32 ms, and nothing stays open', async () => {
  const page = await openVoicePage();
  await page.evaluate(keepTrack);
  const block = { rates: [16_000], lengths: [512], openTracks: 0 };
  say(voice(1), silence(3));
  expect(await listen(page, 2)).toEqual({ ...block, voiceMs: expect.closeTo(1000, -3) });
  say(silence(1));
  expect(await listen(page, 0.5)).toEqual({ ...block, voiceMs: 0 });
  await expect.poll(() => page.evaluate('stillOpen()')).toEqual([]);
});

const refusesRates = `AudioContext = class extends AudioContext {
  constructor(options) { if (options?.sampleRate) throw new Error('Not this rate'); super(options); }
}`;
const refusesSources = `AudioContext = class extends AudioContext {
  createMediaStreamSource(stream) {
    if (this.sampleRate === 16000) throw new Error('Another rate than the microphone');
    return super.createMediaStreamSource(stream);
  }
}`;
const refusesWorklets = `AudioWorklet.prototype.addModule = () => Promise.reject(new Error('No such file'))`;
const hangsOnWorklets = `AudioWorklet.prototype.addModule = () => new Promise(() => {})`;
const stopsGraphs = `{
  const { resume } = AudioContext.prototype;
  let stopped = false;
  AudioContext.prototype.resume = async function () {
    await resume.call(this);
    if (stopped) return;
    stopped = true;
    setTimeout(() => this.suspend(), 100);
  };
}`;

test.each([
  ['cannot have a graph of 16 kHz', refusesRates],
  ['takes no microphone of another rate', refusesSources],
  ['has no worklet', refusesWorklets],
  ['waits for the worklet', hangsOnWorklets],
  ['stops the graph in mid-recording', stopsGraphs],
])('a browser that %s records all the same', async (_, fault) => {
  const page = await openVoicePage();
  await page.evaluate(keepTrack);
  await page.evaluate(fault);
  say(voice(4));
  const { voiceMs } = await listen(page, 1);
  expect(voiceMs).toBeGreaterThan(500);
  await expect.poll(() => page.evaluate('stillOpen()')).toEqual([]);
});

test.each([
  ['is refused', `navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('Refused'))`, 'Refused'],
  [
    'meets a browser that starts no sound',
    'AudioContext.prototype.resume = () => new Promise(() => {})',
    'The browser did not start its sound in time.',
  ],
])('nothing stays open of a microphone that %s', async (_, fault, problem) => {
  const page = await openVoicePage();
  await page.evaluate(keepTrack);
  await page.evaluate(fault);
  await expect(listen(page, 1)).rejects.toThrow(problem);
  await expect.poll(() => page.evaluate('stillOpen()')).toEqual([]);
});

test('a voice-over leaves out what is said while its film waits for a slow link, and so stays in step', async () => {
  const page = await openVoicePage({ '/film': readFileSync('runtime/media/samples/film.webm') });
  say(voice(30));
  const seconds = await page.evaluate(async () => {
    const film = await (await fetch('/film')).arrayBuffer();
    const source = new MediaSource();
    const video = document.createElement('video');
    document.body.append(video);
    video.src = URL.createObjectURL(source);
    await new Promise((done) => (source.onsourceopen = done));
    const buffer = source.addSourceBuffer('video/webm;codecs=vp9');
    async function arrive(second: number): Promise<void> {
      buffer.timestampOffset = second;
      buffer.appendBuffer(film);
      await new Promise((done) => (buffer.onupdateend = done));
    }
    await arrive(0);
    source.duration = 2;

    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    const capture = new voiceGround.VoiceOverCapture(stream, video);
    const parts: Blob[] = [];
    capture.ondataavailable = ({ data }) => parts.push(data);
    const stopped = new Promise<void>((done) => (capture.onstop = done));
    const waiting = new Promise((done) => (capture.onstart = () => (video.onwaiting = done)));
    capture.start(100);
    await waiting;
    await new Promise((done) => setTimeout(done, 3000));
    await arrive(1);
    source.endOfStream();
    await stopped;
    for (const track of stream.getTracks()) track.stop();
    const rate = Number(parts[0]?.type.split('rate=')[1]);
    return new Blob(parts).size / 2 / rate;
  });
  // The film's two seconds, and a moment for the last word.
  expect(seconds).toBeGreaterThan(2.5);
  expect(seconds).toBeLessThan(4.5);
});
