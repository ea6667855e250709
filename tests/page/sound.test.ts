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
