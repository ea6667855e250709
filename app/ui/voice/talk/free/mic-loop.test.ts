import { expect, test } from 'vitest';
import type { OnSamples } from '../../../../../common/sound/open-capture.ts';
import type { Heard } from './hear-speech.ts';
import { EchoGate, MicLoop, SoundLag, type Utterance } from './mic-loop.ts';

const rate = 16_000;
const blockMs = 32;

/** A loop whose microphone says what the test wants. The app reads until the loop has told it to stop. */
async function listening({ hearsForFree = false } = {}) {
  const log: string[] = [];
  const said: Utterance[] = [];
  const heard: number[] = [];
  const app = { isReading: false, isMuted: false, isDeaf: false, isCutOff: false };
  let readAt = Number.NEGATIVE_INFINITY;
  let give: OnSamples = () => {};
  let at = 0;
  const now = () => (at / rate) * 1000;
  const loop = new MicLoop(
    {
      async open(onSamples) {
        give = onSamples;
        return { close: () => log.push('closed') };
      },
      async hear({ size }) {
        heard.push(Math.round(size / 2 / rate / 0.1) / 10);
        return { fileId: `f${heard.length}` } as Heard;
      },
      hearsForFree: () => hearsForFree,
      isMuted: () => app.isMuted,
      isDeaf: () => app.isDeaf,
      isCutOff: () => app.isCutOff,
      isReading(agoMs) {
        if (app.isReading) readAt = now();
        return now() - readAt < agoMs;
      },
      hush: (on) => log.push(on ? 'hush' : 'go on'),
      hearsApp: () => log.push('is its echo'),
      now,
    },
    {
      speaking: (on) => log.push(on ? 'speaks' : 'silent'),
      interrupts() {
        log.push('interrupts');
        app.isReading = false;
      },
      said: (utterance) => said.push(utterance),
      missed: () => log.push('missed'),
    },
  );
  await loop.open();
  const sound = (ms: number, level: number) => {
    for (let block = 0; block < ms / blockMs; block++) {
      give(
        Float32Array.from(
          { length: (rate * blockMs) / 1000 },
          () => level * Math.sin((2 * Math.PI * 200 * at++) / rate),
        ),
        rate,
      );
    }
  };
  const fileIds = () => Promise.all(said.map(async (one) => (await one.heard).fileId));
  return {
    log,
    said,
    heard,
    app,
    loop,
    speak: (ms: number) => sound(ms, 0.2),
    wait: (ms: number) => sound(ms, 0),
    fileIds,
  };
}

test('whoever hangs up while they speak is heard up to there', async () => {
  const { loop, said, log, speak, wait } = await listening();
  wait(1000);
  speak(800);
  loop.finish();
  loop.close();
  expect([said.length, log]).toEqual([1, ['speaks', 'silent', 'closed']]);
});

test('an utterance is handed over with what was said before anybody was sure', async () => {
  const { log, said, heard, speak, wait } = await listening();
  wait(1000);
  speak(1000);
  expect(log).toEqual(['speaks']);
  wait(2000);
  expect(log).toEqual(['speaks', 'silent']);
  expect(heard[0]).toBeGreaterThan(2);
  expect(said[0]?.endedAt).toBeCloseTo(2048, -2);
});

test.each([
  ['a person who speaks on', 1500, ['hush', 'speaks', 'interrupts', 'go on', 'silent'], [undefined]],
  ['a cough, or "Stop"', 150, ['hush', 'go on'], [true]],
])('the app falls silent for %s', async (_, ms, told, doubts) => {
  const { log, said, app, speak, wait } = await listening();
  app.isReading = true;
  wait(1000);
  speak(ms);
  wait(2000);
  expect(log).toEqual(told);
  expect(said.map(({ isDoubtful }) => isDoubtful)).toEqual(doubts);
});

test('a short answer just after the app has spoken is neither an echo nor a cough', async () => {
  const { log, said, app, speak, wait } = await listening();
  app.isReading = true;
  wait(1000);
  app.isReading = false;
  wait(200);
  speak(300);
  wait(2000);
  expect([log, said.map(({ isDoubtful }) => isDoubtful)]).toEqual([['speaks', 'silent'], [undefined]]);
});

test('a long answer to what the app was just saying is heard, whatever sounded before', async () => {
  const { said, app, speak, wait } = await listening();
  app.isReading = true;
  speak(150);
  wait(850);
  speak(128);
  app.isReading = false;
  speak(1500);
  wait(2000);
  expect(said.map(({ isDoubtful }) => isDoubtful)).toEqual([true, undefined]);
});

test('who answers before the microphone listens again is heard from the first word', async () => {
  const { heard, app, speak, wait } = await listening();
  app.isDeaf = true;
  wait(1000);
  speak(224);
  app.isDeaf = false;
  speak(800);
  wait(2000);
  speak(800);
  wait(2000);
  // Each recording has the same time before it was known that somebody speaks.
  expect(heard[0]).toBe(heard[1]);
});

test('what is said across a break of the link arrives whole or not at all', async () => {
  const { log, said, app, speak, wait } = await listening();
  speak(500);
  app.isCutOff = true;
  speak(500);
  wait(2000);
  expect([said.length, log]).toEqual([1, ['speaks', 'silent']]);
  speak(500);
  app.isCutOff = false;
  speak(500);
  wait(2000);
  expect([said.length, log.slice(2)]).toEqual([1, ['speaks', 'missed', 'silent']]);
});

test('an echo that comes again and again does not stop the app each time', async () => {
  const { log, app, speak, wait } = await listening();
  app.isReading = true;
  for (let burst = 0; burst < 20; burst++) {
    speak(150);
    wait(850);
  }
  expect(log).toEqual(['hush', 'go on']);
});

test('a voice whose echo nobody cancels is known by its pauses', async () => {
  const { log, app, speak, wait } = await listening();
  app.isReading = true;
  for (let line = 0; line < 2; line++) {
    // The echo ends when the app has paused.
    while (log.at(-1) !== 'hush') speak(blockMs);
    wait(500);
  }
  expect(log).toEqual(['hush', 'go on', 'hush', 'go on', 'is its echo']);
});

test('words are heard at the first pause, and again only when the person goes on', async () => {
  const { heard, speak, wait, fileIds } = await listening({ hearsForFree: true });
  speak(1000);
  wait(200);
  await Promise.resolve();
  expect(heard).toHaveLength(1);
  wait(2000);
  expect(await fileIds()).toEqual(['f1']);

  speak(1000);
  wait(300);
  speak(1000);
  wait(2000);
  expect(await fileIds()).toEqual(['f1', 'f3']);
});

test('whoever mutes themselves right after a sentence has said it', async () => {
  const { said, app, loop, speak, wait } = await listening();
  speak(1000);
  wait(300);
  loop.mute();
  app.isMuted = true;
  wait(3000);
  expect(said).toHaveLength(1);
});

test('nothing of what is said to a muted microphone is sent later', async () => {
  const { log, said, app, loop, speak, wait } = await listening();
  speak(1000);
  loop.mute();
  app.isMuted = true;
  speak(1000);
  app.isMuted = false;
  wait(3000);
  loop.close();
  speak(1000);
  wait(3000);
  expect([log, said]).toEqual([['speaks', 'silent', 'closed'], []]);
});

test('a slow model is waited for: what it judges first was heard before the app fell silent', () => {
  const gate = new EchoGate();
  expect(gate.feed(32, { silentMs: 0 })).toBe('hush');
  const late = Array.from({ length: 15 }, (_, frame) => gate.feed(32, { silentMs: 0 }, frame * 32));
  expect(late).toEqual(Array(15).fill(undefined));
  expect(gate.feed(32, { silentMs: 350 })).toBe('nobody');
});

test('a busy page gets its own voice late, and does not take it for a person', () => {
  const [lag, gate] = [new SoundLag(), new EchoGate()];
  const heardAt = (now: number) => lag.feed(32, now);
  for (let at = 1; at <= 30; at++) heardAt(32 * at);
  expect(gate.feed(32, { silentMs: 0 }, 0, heardAt(31 * 32 + 500))).toBe('hush');
  const echo = Array.from({ length: 15 }, () => gate.feed(32, { silentMs: 0 }));
  expect(echo).toEqual(Array(15).fill(undefined));
  const silence = Array.from({ length: 12 }, (_, at) => gate.feed(32, { silentMs: 32 * (at + 1) }));
  expect(silence.filter(Boolean)).toEqual(['nobody']);
});
