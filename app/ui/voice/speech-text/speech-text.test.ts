import { expect, test } from 'vitest';
import { languageTag } from '../../../../common/dictation/language-tag.ts';
import { isEcho } from '../../../../common/text/is-echo.ts';
import { speakablePrefix, speakableText } from './speakable-text.ts';

test('only a language that the runtime takes is sent', () => {
  const settings = ['de', 'en-US', 'zh_Hant_TW', '', 'auto!', 'english', 'en-US-x-a-long-private-tag', undefined];
  expect(settings.map(languageTag)).toEqual(['de', 'en-US', 'zh_Hant_TW', ...Array(5).fill(undefined)]);
});

test.each([
  ['- first\n* second\n• [x] third one', 'first. second. third one'],
  ['Look at [the plan](https://a.example/b), ![a chart](c.png) **now**!', 'Look at the plan, now !'],
  ['Run this:\n```sh\nrm -r x\n```\nand `that`.', 'Run this: and that .'],
  ['It begins\n```\nand is never closed', 'It begins'],
  ['# A title\n\n> a quote', 'A title. a quote'],
  ['| Item | Cost |\n|:---|---:|\n| Rent | -900 |\n\n---\nDone', 'Item Cost. Rent -900. Done'],
])('%j is read as %j', (body, spoken) => {
  expect(speakableText(body)).toBe(spoken);
});

test('of a long message the beginning is read, and that there is more, also while it is being written', () => {
  const [long, longer] = [3990, 9000].map((length) => speakableText('word '.repeat(length / 5)));
  expect(long).toMatch(/^word .* There is more in the chat\.$/);
  expect([longer, longer?.length]).toEqual([long, 4000]);
});

test.each([
  ['Good morning, Dr. Miller is here. He', 'Good morning, Dr. Miller is here.'],
  ['We need e.g. Paper for the printer and', ''],
  ['Yes. No. That is all I know. And', 'Yes. No. That is all I know.'],
  ['Version 2. was better than the last one', ''],
  ['He said “it is done.” Then', 'He said “it is done.”'],
  ['First of all, we', 'First of all,'],
  ['So, we', ''],
  ['It costs 1,', ''],
])('of %j, %j can be read already', (text, prefix) => {
  expect(speakablePrefix(text)).toBe(prefix);
});

test('a transcript that repeats what the app said is an echo', () => {
  const recent = ['The meeting is on Monday at nine.', 'Shall I write to Jana?'];
  const said = ['meeting is on Monday at ten', 'Monday', 'Is the meeting on Monday?', 'write to Jana', 'no', '…'];
  expect(said.filter((transcript) => isEcho(transcript, recent))).toEqual([said[0], said[1], said[3]]);
});
