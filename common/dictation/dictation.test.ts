import { expect, test } from 'vitest';
import { messageFromRow } from '../records/message.ts';
import { markUnsureWords } from './mark-unsure-words.ts';
import { normalizeMarks } from './marks.ts';
import { pastedIn } from './pasted-text.ts';
import { readDictationMarks } from './read-dictation-marks.ts';
import { soundKey } from './sound-key.ts';
import { marksAfterEdit, personLineMeta, spokenLineMarks } from './spoken-line.ts';
import { writeDictationMarks } from './write-dictation-marks.ts';

const span = (start: number, end: number) => ({ start, end });
const place = (start: number, end: number, pct = 50, alts: object[] = []) => ({ start, end, pct, alts });

test('marked text becomes clean text with ranges, and the same marked text again', () => {
  const marked = '😀 ⟦Diktat⟧⟦?Ask|40%⟧ ⟦?Codex|70%|Kotex 15%; code x 5%⟧⟦/Diktat⟧ now';
  const { text, marks } = readDictationMarks(marked);
  expect(text).toBe('😀 Ask Codex now');
  expect(marks).toEqual({
    uncertain: [
      place(3, 6, 40),
      place(7, 12, 70, [
        { t: 'Kotex', pct: 15 },
        { t: 'code x', pct: 5 },
      ]),
    ],
    dictated: [span(3, 12)],
  });
  expect(writeDictationMarks(text, marks)).toBe(marked);
});

test.each([
  ['a⟦/Diktat⟧ ⟦Diktat⟧b⟦Diktat⟧c', 'a bc', { dictated: [span(2, 4)] }],
  ['⟦Diktat⟧⟦?…|5%⟧⟦/Diktat⟧typed', 'typed', undefined],
  [
    '⟦? a |70,5 %|b;; c 2,4 %|heard⟧',
    'a',
    {
      uncertain: [
        place(0, 1, 71, [
          { t: 'b', pct: 0 },
          { t: 'c', pct: 2 },
        ]),
      ],
    },
  ],
  ['⟦?open ⟦?a|sure⟧', '⟦?open a', { uncertain: [place(7, 8, 0)] }],
])('reads %s', (marked, text, marks) => {
  expect(readDictationMarks(marked)).toEqual({ text, marks });
});

test('spans widen around a place, merge where they touch, and fields hold no notation', () => {
  const marks = { uncertain: [place(2, 6, 140)], dictated: [span(3, 4), span(5, 7), span(7, 8)] };
  expect(writeDictationMarks('a b|\nc de', marks)).toBe('a ⟦Diktat⟧⟦?b c|100%⟧ d⟦/Diktat⟧e');
});

test('marks from a client keep only what fits the text', () => {
  const dictated = [
    span(4, 6),
    span(3, 5),
    span(0, 2),
    span(2, 3),
    span(5, 7),
    span(-1, 1),
    span(0.5, 1),
    span(5, 5),
    'x',
  ];
  const alts = [{ t: ' ', pct: 1 }, { t: 'no pct' }, ...Array(7).fill({ t: `a\n${'b'.repeat(99)}`, pct: -3 })];
  expect(normalizeMarks('a😀bcd', { dictated, uncertain: [span(3, 4), place(0, 1, 49.5, alts)] })).toEqual({
    dictated: [span(3, 5)],
    uncertain: [place(0, 1, 50, Array(6).fill({ t: `a ${'b'.repeat(78)}`, pct: 0 }))],
  });
  const many = Array.from({ length: 300 }, (_, at) => span(at, at + 1));
  expect(normalizeMarks('x'.repeat(300), { dictated: many })?.dictated).toHaveLength(200);
});

test.each([
  ['Hello Dana, please write to Tom today. Bye', 'Now please write to Tom today!', 'please write to Tom'],
  ['こんにちは。確認のためトムに書いてください。', '確認のためトムに書いてください', '確認のためトムに書いてください'],
  ['Hello Dana, please write to Tom', 'I write to Dana', undefined],
])('of the pasted %j, changed to %j, is known: %j', (pasted, body, known) => {
  const [place] = pastedIn(body, [pasted]);
  expect(place && body.slice(place.start, place.end)).toBe(known);
});

test('unsure words are marked where they stand, without their punctuation', () => {
  const words = [
    { text: 'test', confidence: 0.35 },
    { text: 'missing', confidence: 0 },
    { text: ' test,', confidence: 0.2 },
    { text: '–', confidence: 0 },
    { text: '"it’s-so"', confidence: 0.1 },
  ];
  expect(markUnsureWords('test test, – "it’s-so" end', words)).toBe('test ⟦?test|20%⟧, – "⟦?it’s-so|10%⟧" end');
});

test('a spoken line keeps its speech and marks until its text is edited', () => {
  const marks = { uncertain: [place(1, 3)] };
  const meta = personLineMeta({}, { source: 'endpoint', live: 'yes', cut: true }, ' hi you ', marks);
  expect(meta).toEqual({ via: 'voice', speech: { source: 'endpoint', cut: true }, marks });
  const line = { ...messageFromRow({ body: ' hi you ' }), meta };
  expect(writeDictationMarks(line.body, spokenLineMarks(line.body, marks))).toBe(' ⟦Diktat⟧⟦?hi|50%⟧ you⟦/Diktat⟧ ');
  expect(marksAfterEdit(line, line.body)).toBe(line);
  expect(Object.keys(marksAfterEdit(line, 'other').meta)).toEqual(['via', 'speech']);
  expect(() => personLineMeta({}, { source: 'mic' }, '', null)).toThrow('speech: expected source endpoint.');
  expect(() => personLineMeta({}, 'endpoint', '', null)).toThrow('speech: expected {source, live?, cut?}.');
});

test.each([
  ['Philipp Filip', 'filip'],
  ['Thomas Tomas', 'tomas'],
  ['Sophie Sofy', 'sofi'],
  ['Müller MULLER', 'muler'],
  ['Max Macks', 'maks'],
  ['Schmidt', 'Smidt'],
  ['Shmit', 'smit'],
  ['Christoph', 'Xristof'],
  ['Quitz Kwiz', 'kfis'],
  ['Hannah', 'hanah'],
  ['42', ''],
])('%s sound like %j', (words, key) => {
  for (const word of words.split(' ')) expect(soundKey(word)).toBe(key);
});
