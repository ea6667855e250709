import { expect, test } from 'vitest';
import { addressesEveryone, matchAgentNames } from './match-names.ts';

const names = ['Nina', 'Max', 'Philipp Roth', 'Ann', 'Zoë', 'Al'];
const agents = names.map((name) => ({ id: name, name }));

test.each([
  ['Nina, what do you think?', ['Nina']],
  ['Ask Max’s team, then Nina.', ['Max', 'Nina']],
  ['Filip, are you there?', ['Philipp Roth']],
  ['Philip and zoe', ['Philipp Roth', 'Zoë']],
  ['The maxi dress is mine.', []],
  ['Write an offer, and then all the rest.', []],
])('"%s" names %j', (sentence, named) => {
  expect(matchAgentNames(sentence, agents)).toEqual(named);
});

test.each([
  ['Hi everyone, how far did you get?', true],
  ['What do you think, everybody?', true],
  ['Seid ihr alle da?', true],
  ['Alle: kurze Pause.', true],
  ['Everybody knows that.', false],
  ['Hast du alle Mails gelesen?', false],
])('"%s" is for all of them: %s', (sentence, isForAll) => {
  expect(addressesEveryone(sentence)).toBe(isForAll);
});
