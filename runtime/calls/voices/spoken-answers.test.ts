import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { SpokenAnswers } from './spoken-answers.ts';
import type { SaidFacts } from './voice-engine.ts';

test('an answer that is silenced as it begins leaves the next one its word', () => {
  const told: string[] = [];
  const events = {
    answerStarted() {
      if (told.push('starts') === 1) answers.cut();
    },
    answerDelta() {},
    answerDone: () => told.push('is done'),
    said: (text: string) => told.push(text),
  };
  const answers = new SpokenAnswers(new ManualClock(), events, () => told.push('sounds'));
  for (const text of ['Not now.', 'At nine.']) {
    answers.begin();
    answers.sound(new Uint8Array(4800));
    answers.words(text);
    answers.made();
  }
  answers.cut(100);
  expect(told).toEqual(['starts', 'is done', 'starts', 'sounds', 'At nine.', 'is done']);
});

test('the words of an answer that its provider broke off were not all heard', () => {
  const heard: string[] = [];
  const events = {
    answerStarted() {},
    answerDelta() {},
    answerDone() {},
    said: (text: string, { heardChars }: SaidFacts) => heard.push(text.slice(0, heardChars)),
  };
  const answers = new SpokenAnswers(new ManualClock(), events, () => {});
  answers.begin();
  answers.sound(new Uint8Array(48 * 600));
  answers.words('At nine in the big room, as always.');
  answers.cut(800);
  answers.made();
  expect(heard).toEqual(['At nine in']);
});
