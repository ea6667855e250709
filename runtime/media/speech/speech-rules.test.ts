import { expect, test } from 'vitest';
import { localSpeechModel } from '../../../common/models/helper-speech-models.ts';
import { canary, voiceModel } from '../../../tests/support/speech-models.ts';
import { speechLines, wordTimes } from './engine/local-speech-engine.ts';
import { groupSpeech, quietPieces } from './engine/utterances.ts';
import { pickSpeechLanguage } from './local-speech.ts';
import { mergeSoundLabels, soundLabelLines } from './tags/sound-labels.ts';
import { soundWindows } from './tags/sound-tagger.ts';
import { splitForSpeech } from './voice/speak-locally.ts';

const inSamples = (...spans: [number, number][]) =>
  spans.map(([start, end]) => ({ start: Math.round(start * 16_000), end: Math.round(end * 16_000) }));

test('long speech is parted at its longest pause, and padding stops halfway to the neighbour', () => {
  const speech = inSamples([0.1, 9], [9.2, 18], [18.4, 25], [25.1, 31]);
  expect(groupSpeech(speech, 30 * 16_000, 0.3)).toEqual(inSamples([0, 18.2], [18.2, 30]));
});

test('without a detector the cut falls into the quietest moment before 20 s', () => {
  const samples = new Float32Array(30 * 16_000)
    .fill(0.5)
    .fill(0, 5 * 16_000, 6 * 16_000)
    .fill(0.1, 18 * 16_000, 19 * 16_000);
  expect(quietPieces(samples)).toEqual(inSamples([0, 18.025], [18.025, 30]));
});

test('tokens become words with times and their lowest confidence', () => {
  const tokens = {
    tokens: ['Hel', 'lo', ' you', '▁'],
    timestamps: [0, 1, 2, 3],
    durations: [0, 0.5],
    ys_log_probs: [-1, 0, 0, 0],
  };
  expect(wordTimes({ text: '', ...tokens }, 10)).toEqual([
    { text: 'Hello', start: 10, end: 11.5, confidence: Math.exp(-1) },
    { text: 'you', start: 12, end: 12.08, confidence: 1 },
  ]);
});

test('texts are cut at sentences, then at blanks, and lose nothing', () => {
  expect(speechLines('One. Two. Three is long enough. Abcdefghijklmno', 10)).toEqual([
    'One. Two.',
    'Three is',
    'long enoug',
    'h.',
    'Abcdefghij',
    'klmno',
  ]);
  expect(splitForSpeech('… One. Two.  Three is long', 10)).toEqual(['… One.', 'Two.', 'Three is', 'long']);
});

test.each([
  [canary, ['en'], 'de-DE', 'de'],
  [canary, ['en'], 'ja-JP', 'en'],
  [voiceModel, ['en'], 'de-DE', 'en'],
  [canary, ['ja', 'fr'], 'de-DE', 'fr'],
  ['fastconformer-de-int8', ['en'], 'en-US', 'de'],
])('%s with hints %s on a %s system works in %s', (id, hints, locale, language) => {
  expect(pickSpeechLanguage(localSpeechModel(id)!, hints, locale)).toBe(language);
});

test('labels keep likely events, bridge one cell, and name six spans', () => {
  const cell = (second: number, ...events: [string, number][]) => ({
    startMs: second * 1000,
    endMs: second * 1000 + 1000,
    events: events.map(([name, prob]) => ({ name, prob })),
  });
  const cells = [
    cell(3, ['Rain', 0.22], ['Dog ', 0.25]),
    cell(4, ['Dog', 0.814]),
    cell(6, ['Dog', 0.3]),
    cell(8, ['Cat', 0.19]),
  ];
  const knocks = Array.from({ length: 8 }, (_, at) => cell(10 + 3 * at, ['Knock', 0.5]));
  expect(soundLabelLines(mergeSoundLabels([...cells, ...knocks], 1000))).toEqual([
    'Dog 0:03–0:07 (0.81)',
    'Knock 0:10, 0:13, 0:16, 0:19, 0:22, 0:25 +2 more (0.50)',
  ]);
  const { windows } = soundWindows(300 * 16_000);
  expect([windows.length, windows[1]?.window, windows.at(-1)?.window]).toEqual([150, ...inSamples([1, 5], [296, 300])]);
});
