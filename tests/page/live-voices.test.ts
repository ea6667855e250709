import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { pcm16Bytes } from '../../common/sound/pcm.ts';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { LiveVoice, type Mind } from '../../fakes/live-voice/live-voice.ts';
import { callablePage } from './call-page.ts';
import { speakWhenAsked } from './microphone.ts';
import { hearBoth } from './talking-over.ts';

const questions = ['How many people work here?', 'And who is away?'];

/** Takes ten seconds for its one answer. */
function slowMind(): Partial<Mind> {
  const [heard, answers] = [[...questions], ['One, two, three, four, five, six, seven, eight, nine, ten.']];
  return {
    hear: () => heard.shift() ?? '',
    reply: () => answers.shift(),
    speak: (_, rate) => pcm16Bytes(Float32Array.from({ length: 10 * rate }, (_, at) => 0.3 * Math.sin(at / 10))),
  };
}

async function overRuntime() {
  const provider = await LiveVoice.start(slowMind());
  const isOpen = () => provider.callers.some(({ socket }) => socket.readyState === WebSocket.OPEN);
  return { provider, isOpen, answer: /^One, two.*…$/ };
}

async function straight() {
  const provider = await LiveService.start(slowMind());
  return { provider, isOpen: () => provider.calls.some(({ lines }) => lines.size > 0), answer: /^One, two/ };
}

test.each([
  { engine: 'gpt-realtime', end: 'hangs up', open: overRuntime },
  { engine: 'gpt-live', end: 'closes the page', open: straight },
])('$engine answers, lets the person speak over it, and ends when they $end', async ({ engine, end, open }) => {
  const { provider, isOpen, answer } = await open();
  const { page, call, hangUp, lines } = await callablePage(provider, engine, { script: speakWhenAsked + hearBoth });
  await call();
  await page.getByRole('region', { name: /^Call/ }).getByText('Listening').waitFor();
  await page.evaluate('speak(1)');
  await expect.poll(async () => (await page.evaluate(() => talkedOver())).heardMs).toBeGreaterThan(1500);
  await page.evaluate('speak(2)');
  await expect.poll(() => lines('text')).toEqual([questions[0], expect.stringMatching(answer), questions[1]]);
  const { overlapMs } = await page.evaluate(() => talkedOver());
  expect(overlapMs).toBeGreaterThan(0);
  expect(overlapMs).toBeLessThan(500);

  expect(isOpen()).toBe(true);
  if (end === 'closes the page') await page.close();
  else await hangUp.click();
  await expect.poll(isOpen, { timeout: 5000 }).toBe(false);
  // What stays is the graph in which the window reads aloud.
  if (!page.isClosed()) await expect.poll(() => page.evaluate('stillOpen()')).toEqual(['a graph running']);
});
