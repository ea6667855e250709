import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { pcm16Bytes } from '../../../common/sound/pcm.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { readWav } from '../../media/audio/audio.test-support.ts';
import { resample } from '../../media/audio/resample.ts';
import { SpeechEdges } from './speech-edges.ts';

const spoken = new URL('../../../tests/peers/speech/two-sentences.wav', import.meta.url);
const pieceMs = 40;

test('two sentences start and end when a real voice says them', () => {
  useFakeTimers();
  const { samples, sampleRate } = readWav(readFileSync(spoken))!;
  const pcm = pcm16Bytes(resample(samples, sampleRate, 24_000));
  let ms = 0;
  const edges: [string, number][] = [];
  const hears = new SpeechEdges(
    () => edges.push(['starts', Math.round(ms / 1000)]),
    () => edges.push(['ends', Math.round(ms / 1000)]),
  );
  for (; 48 * ms < pcm.length; ms += pieceMs) {
    hears.push(pcm.subarray(48 * ms, 48 * (ms + pieceMs)));
    vi.advanceTimersByTime(pieceMs);
  }
  vi.advanceTimersByTime(1000);
  expect(edges).toEqual([
    ['starts', 1],
    ['ends', 3],
    ['starts', 6],
    ['ends', 8],
  ]);
});
