import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { SpokenAnswers } from './spoken-answers.ts';

test('an answer that is silenced as it begins leaves the next one its word', () => {
  const told: string[] = [];
  const answers = new SpokenAnswers(new ManualClock(), {
    answerStarted() {
      if (told.push('starts') === 1) answers.cut();
    },
    answerDelta() {},
    answerDone: () => told.push('is done'),
    said: (text) => told.push(text),
  });
  const heard = ['Not now.', 'At nine.'].map((text) => {
    answers.begin();
    const isHeard = answers.sound(new Uint8Array(4800));
    answers.words(text);
    answers.made();
    return isHeard;
  });
  answers.cut(100);
  expect([heard, told]).toEqual([
    [false, true],
    ['starts', 'is done', 'starts', 'At nine.', 'is done'],
  ]);
});

test('the words of an answer that its provider broke off were not all heard', () => {
  const heard: string[] = [];
  const answers = new SpokenAnswers(new ManualClock(), {
    ...{ answerStarted() {}, answerDelta() {}, answerDone() {} },
    said: (text, { heardChars } = {}) => heard.push(text.slice(0, heardChars)),
  });
  answers.begin();
  answers.sound(new Uint8Array(48 * 600));
  answers.words('At nine in the big room, as always.');
  answers.cut(800);
  answers.made();
  expect(heard).toEqual(['At nine in']);
});
