import { expect, test } from 'vitest';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { ScriptFollower } from './script-follower.ts';
import { spokenWords } from './spoken-words.ts';

const script = `Good evening everyone, and thank you for coming. My name is Anna, and I run the Foundry with my brother.
  Ten years ago this hall was empty. The roof was open, the floor was wet, and nobody wanted to come here.
  We open the doors for everyone. We open the doors for those who have no money.
  And we open the doors for those who have no time. So please eat, please sing, and come back next week.
  Good evening everyone, and thank you.`;
const words = spokenWords(script);

/** The script's words up to the one spoken last. */
function reached(heard: string): string {
  const place = new ScriptFollower(words).follow(spokenWords(heard));
  return place === undefined ? '' : words.slice(Math.max(0, place - 1), place + 1).join(' ');
}

test.each([
  ['nothing yet', 'Um, OK, is the microphone on?', ''],
  ['misheard words', 'Could evening every one and thank you four coming my fame is Anna', 'is anna'],
  ['a false start', 'Good evening every. Good evening everyone, and thank you', 'thank you'],
  ['a line left out', 'and thank you for coming. Ten years ago this hall', 'this hall'],
  ['a remark in its words', 'thank you for coming. Close the doors, please, for the money', 'for coming'],
  ['a phrase that comes again', 'for everyone we open the doors for those who have no money', 'no money'],
  ['its second time', 'no money and we open the doors for those who have no', 'have no'],
  [
    'another start',
    `${script.slice(0, 330)} Sorry, once more. Good evening everyone, and thank you for coming.`,
    'for coming',
  ],
])('the place in a script after %s', (_, heard, place) => {
  expect(reached(heard)).toBe(place);
});

test('a reader of whom every third word is misheard is followed closely to the end', () => {
  const random = randomNumbers(7);
  const follower = new ScriptFollower(words);
  const heard: string[] = [];
  const astray = words.filter((word, at) => {
    const luck = random(10);
    const other = words[random(words.length)] ?? '';
    if (luck > 0) heard.push(luck === 1 ? other : word);
    if (luck === 9) heard.push(other);
    return Math.abs((follower.follow([...heard]) ?? 0) - at) > 6;
  });
  expect(astray).toEqual([]);
});
