import { expect, test } from 'vitest';
import { parseVoiceAnswer, spokenSoFar } from './voice-answer.ts';

test.each([
  ['Hi there. <main next>look up\n the price</main>', { say: 'Hi there.', next: 'look up the price' }],
  ['<As  Name = "Ben">Moment.<main now>cancel it', { say: 'Moment.', now: 'cancel it' }],
  [
    'Yes. <main_now>one<main next>two</main next> <main now>three</main> Bye.',
    { say: 'Yes. Bye.', now: 'one three', next: 'two' },
  ],
  ['Fine. <main now tell nobody this</main>', { say: 'Fine.', now: 'tell nobody this' }],
  ['Hello <silent />', { silent: true }],
  ['Arrêté. <main stop/>', { say: 'Arrêté.', stop: true }],
  ['Five < 6, <b>sure</b>. <mai', { say: 'Five < 6, sure .' }],
  ['<as name="Ben', { say: '' }],
])('of the answer %j only what is meant for the ear is spoken', (answer, heard) => {
  expect(parseVoiceAnswer(answer)).toEqual(heard);
});

test('an answer that is still being written never speaks a tag', () => {
  const answer = '<as name="Ben"> Good\nmorning. <main now>secret</main>';
  const spoken = Array.from(answer, (_, end) => spokenSoFar(answer.slice(0, end + 1)));
  expect(spoken.at(-1)).toBe('Good morning. ');
  expect(spoken.filter((text) => !'Good morning. '.startsWith(text))).toEqual([]);
});

test('a model that raves in tags costs no time', () => {
  const from = performance.now();
  for (const rave of ['<main now>', '< ', '<as name="', '<silent']) parseVoiceAnswer(rave.repeat(20_000));
  expect(performance.now() - from).toBeLessThan(2000);
});
