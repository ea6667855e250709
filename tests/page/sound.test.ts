import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { say, silence, voice } from './microphone.ts';
import { openVoicePage } from './voice-page.ts';

/** What the page's microphone gives in its first seconds. */
function listen(page: Page, seconds: number) {
  return page.evaluate(async (wanted) => {
    const blocks: Float32Array[] = [];
    const rates = new Set<number>();
    const { stream, close } = await new Promise<Awaited<ReturnType<typeof voiceGround.openMicrophone>>>((resolve) => {
      const opening = voiceGround.openMicrophone(
        (samples, rate) => {
          rates.add(rate);
          blocks.push(samples);
          if (blocks.length * 0.032 >= wanted) resolve(opening);
        },
        { sampleRate: 16_000, blockMs: 32, plain: true },
      );
    });
    close();
    return {
      rates: [...rates],
      lengths: [...new Set(blocks.map(({ length }) => length))],
      voiceMs: voiceGround.speechMs(Float32Array.from(blocks.flatMap((block) => [...block])), 16_000),
      open: stream.getTracks().filter(({ readyState }) => readyState === 'live').length,
    };
  }, seconds);
}

test('each opening of the microphone gives what is said, in blocks of 32 ms, and nothing stays open', async () => {
  const page = await openVoicePage();
  const block = { rates: [16_000], lengths: [512], open: 0 };
  say(voice(1), silence(3));
  expect(await listen(page, 2)).toEqual({ ...block, voiceMs: expect.closeTo(1000, -3) });
  say(silence(1));
  expect(await listen(page, 0.5)).toEqual({ ...block, voiceMs: 0 });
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
