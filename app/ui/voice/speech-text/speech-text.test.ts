import { expect, test } from 'vitest';
import { accountTerms, isOnlyAccountName } from './account-names.ts';
import { languageTag } from './language-tag.ts';

test('only a language that the runtime takes is sent', () => {
  const settings = ['de', 'en-US', 'zh_Hant_TW', '', 'auto!', 'english', 'en-US-x-a-long-private-tag', undefined];
  expect(settings.map(languageTag)).toEqual(['de', 'en-US', 'zh_Hant_TW', ...Array(5).fill(undefined)]);
});

test('a transcript that is nothing but the name of an account is known for one', () => {
  const terms = accountTerms([
    { email: ' Jana.Müller@example.com', label: 'Work' },
    { email: 'jo@example.com', label: 'Jo' },
  ]);
  expect(terms).toEqual(['jana.müller@example.com', 'jana.müller', 'work', 'jo@example.com']);
  const said = ['Muller Jana.', 'jana müller', 'Work', 'Jana', 'Jana Müller called', 'jo', '', 'ja na mu ll er'];
  expect(said.filter((transcript) => isOnlyAccountName(transcript, terms))).toEqual(said.slice(0, 3));
});
