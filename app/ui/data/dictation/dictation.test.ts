import { expect, test } from 'vitest';
import { insertDictation, joinDictation, replaceUncertain } from './insert-dictation.ts';
import { mapSelection } from './map-selection.ts';
import { marksOfSent, remapMarks } from './move-marks.ts';

const unsure = (start: number, end: number) => ({ start, end, pct: 50, alts: [] });
const caretAt = (at: number) => ({ start: at, end: at, focused: true });

test.each([
  ['Done.|', 'next', 'Done. Next'],
  ['one |', ', two', 'one, two'],
  ['hello|!', 'you', 'hello you!'],
  ['a |b', 'see (', 'a see (b'],
])('dictating into %j', (marked, piece, text) => {
  expect(insertDictation(marked.replace('|', ''), caretAt(marked.indexOf('|')), piece).text).toBe(text);
});

test.each([
  ['see cat', 'see cats', undefined],
  ['see cat', 'see cat s', [unsure(4, 7)]],
  ['see cat', 'see cow cat', [unsure(8, 11)]],
])('an uncertain word when %j becomes %j', (old, next, uncertain) => {
  expect(remapMarks(old, next, { uncertain: [unsure(4, 7)] })?.uncertain).toEqual(uncertain);
});

test('marks go with their words from the recogniser into the sent line', () => {
  const joined = joinDictation({ text: ' Hi.' }, undefined, { text: ' the cat', marks: { uncertain: [unsure(5, 8)] } });
  expect(marksOfSent(joined.text, joined.marks, 'Hi. The cat')).toEqual({
    uncertain: [unsure(8, 11)],
    dictated: [{ start: 4, end: 11 }],
  });
  expect(marksOfSent(joined.text, joined.marks, 'The cat')).toEqual({ uncertain: [unsure(4, 7)] });
  expect(replaceUncertain(joined, 0, 'cattle')?.marks).toEqual({ dictated: [{ start: 5, end: 15 }] });
});

test('a caret follows an insertion that may have been made at it, and is lost inside a change', () => {
  expect(mapSelection('ab', 'abb', caretAt(1))).toEqual(caretAt(2));
  expect(mapSelection('abcd', 'aXd', caretAt(2))).toBeUndefined();
});
