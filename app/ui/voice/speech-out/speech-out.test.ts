import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { SpokenAudio } from '../../../../common/records/hearing.ts';
import { AudioPlayer, speechPieces } from './audio-player.ts';
import { SpeechQueue } from './speech-queue.ts';
import { systemVoice } from './system-voice.ts';

const words = (length: number) => 'word '.repeat(length / 5).trim();

test.each([
  ['Yes. Sure. I will do that now.', ['Yes. Sure. I will do that now.']],
  [' \n ', []],
  ['Done.\nThe list is in the folder.\r\nOk', ['Done. The list is in the folder.', 'Ok']],
  [`${words(60)}, ${words(60)}; so`, [`${words(60)},`, `${words(60)}; so`]],
  [words(500), [words(400), words(100)]],
  ['x'.repeat(401), ['x'.repeat(400), 'x']],
])('%j is spoken in pieces', (text, pieces) => {
  expect(speechPieces(text)).toEqual(pieces);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Sound of two samples, which the test lets end. */
const sound: SpokenAudio = { audio: 'AAAAAA==', sampleRate: 24_000, durationMs: 1 };

function speaker({ hasVoices = true } = {}) {
  const log: string[] = [];
  const asked: { text: string; answer(audio?: SpokenAudio): void; fail(): void }[] = [];
  const out = { endSound: () => {}, endFallback: () => {}, allowed: true, hasVoices, voicesChanged: () => {} };
  const player = new AudioPlayer(
    {
      active: () => true,
      speak: ({ text }) =>
        new Promise((resolve, reject) => {
          asked.push({ text, answer: (audio = sound) => resolve(audio), fail: () => reject(new Error('No voice.')) });
        }),
      prepare: async () => {},
      heard: (spoken) => spoken || log.push('cannot speak'),
      async play(_samples, _rate, onEnd) {
        if (!out.allowed) throw new Error('audio output is not allowed yet');
        log.push('sound');
        out.endSound = onEnd;
        return () => log.push('stopped');
      },
    },
    {
      canSpeak: () => out.hasVoices,
      onVoices(listener) {
        out.voicesChanged = listener;
        return () => {};
      },
      play({ text }, onEnd) {
        log.push(`device: ${text}`);
        out.endFallback = onEnd;
      },
      stop: () => log.push('device stopped'),
    },
  );
  const queue = new SpeechQueue(player);
  const channel = queue.channel(() => ({}));
  const speak = (text: string) => channel.speak({ text }, () => log.push('done'));
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
  return { log, asked, out, queue, channel, speak, pass };
}

const [first, second] = ['The first sentence is here.', 'The second sentence is here.'];

test('a line comes piece by piece from the PC, and counts as sound only while there is any', async () => {
  const { log, asked, out, queue, channel, speak, pass } = speaker();
  speak(`${first} ${second}`);
  channel.ahead({ text: 'What comes next is this.' });
  expect([queue.speaking(), asked.length]).toEqual([false, 1]);
  asked[0]!.answer();
  await pass();
  expect([queue.speaking(), asked.map(({ text }) => text)]).toEqual([
    true,
    [first, second, 'What comes next is this.'],
  ]);
  out.endSound();
  await pass(449);
  expect([queue.speaking(), queue.speaking(450)]).toEqual([false, true]);
  await pass(1);
  expect(queue.speaking(450)).toBe(false);
  // The PC is trusted by now, so a late answer is waited for.
  await pass(10_000);
  asked[1]!.answer();
  await pass();
  out.endSound();
  await pass();
  expect(log).toEqual(['sound', 'sound', 'done']);
  speak('What comes next is this.');
  expect(asked).toHaveLength(3);
});

test('the device speaks on for a late PC, and the next line asks the PC again', async () => {
  const { log, asked, out, speak, pass } = speaker();
  speak(`${first} ${second}`);
  await pass(1500);
  expect(log).toEqual([`device: ${first} ${second}`]);
  asked[0]!.answer();
  out.endFallback();
  speak('Next.');
  await pass();
  expect([log.at(-1), asked.at(-1)?.text]).toEqual(['done', 'Next.']);
});

test('the PC rests for a minute after a failure', async () => {
  const { log, asked, out, speak, pass } = speaker();
  speak(first);
  asked[0]!.fail();
  await pass();
  out.endFallback();
  speak(second);
  await pass();
  expect([asked.length, log]).toEqual([1, [`device: ${first}`, 'done', `device: ${second}`]]);
  out.endFallback();
  await pass(60_000);
  speak('Again.');
  expect(asked).toHaveLength(2);
});

test('without any voice a line ends silently, and one that comes late is waited for', async () => {
  const { log, asked, out, speak, pass } = speaker({ hasVoices: false });
  speak(first);
  await pass(5000);
  out.hasVoices = true;
  out.voicesChanged();
  await pass();
  out.endFallback();
  out.hasVoices = false;
  speak(second);
  await pass(5000);
  asked.at(-1)!.fail();
  await pass();
  expect(log).toEqual([`device: ${first}`, 'done', 'cannot speak', 'done']);
});

test('a line that the device could not speak after all does not count as heard', async () => {
  const said: { onerror?(): void }[] = [];
  vi.stubGlobal('SpeechSynthesisUtterance', class {});
  vi.stubGlobal('speechSynthesis', { getVoices: () => [{ name: 'Anna' }], speak: (it: never) => said.push(it) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const heard: boolean[] = [];
  const unused = async () => Promise.reject();
  const parts = { active: () => false, speak: unused, prepare: unused, play: unused };
  const player = new AudioPlayer({ ...parts, heard: (spoken) => heard.push(spoken) }, systemVoice);
  const spoken = new Promise<void>((resolve) =>
    new SpeechQueue(player).channel(() => ({})).speak({ text: first }, resolve),
  );
  said[0]!.onerror?.();
  await spoken;
  expect(heard).toEqual([true, false]);
});

test('a cancelled line falls silent, is not done, and makes room for the next channel', async () => {
  const { log, asked, out, queue, channel, speak, pass } = speaker();
  speak(first);
  speak('Never heard.');
  queue.channel(() => ({})).speak({ text: second }, () => log.push('other done'));
  asked[0]!.answer();
  await pass();
  channel.cancel();
  out.allowed = false;
  asked[1]!.answer();
  await pass();
  out.endSound();
  out.endFallback();
  expect(log).toEqual(['sound', 'stopped', `device: ${second}`, 'other done']);
  expect(asked.map(({ text }) => text)).toEqual([first, second]);
});

test('the device reads each line with a voice of its language, as far as it has one', () => {
  const said: { lang: string; voice?: object }[] = [];
  const [anna, ting] = [
    { name: 'Anna', lang: 'de-DE' },
    { name: 'Ting', lang: 'zh-CN' },
  ];
  vi.stubGlobal('SpeechSynthesisUtterance', class {});
  vi.stubGlobal('speechSynthesis', { getVoices: () => [anna, ting], speak: (it: never) => said.push(it) });
  onTestFinished(() => void vi.unstubAllGlobals());
  for (const text of ['Das ist ein Test.', 'Ok.', '会议在三点。', 'Spotkanie jest jutro.'])
    systemVoice.play(
      { text, voice: 'Anna', language: 'en' },
      () => {},
      () => {},
    );
  const read = said.map(({ lang, voice }) => [lang, voice]);
  expect(read).toEqual([
    ['de-DE', anna],
    ['de-DE', anna],
    ['zh', undefined],
    ['de-DE', anna],
  ]);
});

test('a line whose end the browser never tells is over in its time, and does not hold up the next', async () => {
  const said: { lang: string; voice?: object; onend?(): void }[] = [];
  const anna = { name: 'Anna', lang: 'de-DE' };
  const cancel = vi.fn();
  vi.stubGlobal('SpeechSynthesisUtterance', class {});
  vi.stubGlobal('speechSynthesis', {
    speaking: true,
    cancel,
    getVoices: () => [anna],
    speak: (it: never) => said.push(it),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const done: string[] = [];
  const channel = new SpeechQueue(systemVoice).channel(() => ({ voice: 'Anna', language: 'en' }));
  for (const line of ['lost', 'heard']) channel.speak({ text: line }, () => done.push(line));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([done, cancel.mock.calls.length]).toEqual([[], 0]);
  await vi.advanceTimersByTimeAsync(2000);
  expect([done, cancel.mock.calls.length]).toEqual([['lost'], 1]);
  said[1]!.onend?.();
  expect([done, said[1]]).toEqual([['lost', 'heard'], expect.objectContaining({ voice: anna, lang: 'de-DE' })]);
});
