import { expect, test } from 'vitest';
import { keywordQuery } from './keywords.ts';
import { ftsQuery, matchesQuery, searchSnippet } from './search-text.ts';

test.each([
  ['Rechnungen prüfen', '"rechnung"* AND "pruf"*'],
  ['pruefen', '("pruef"* OR "pruf"*)'],
  ['Organisation meetings Haus tests1', '"organis"* AND "meeting"* AND "haus"* AND "tests1"*'],
  ['Straße" OR x:*', '"strass"* AND "or"* AND "x"*'],
  ['!!!', ''],
])('the index is asked for %j as %j', (text, query) => {
  expect(ftsQuery(text)).toBe(query);
});

test('every word of a query has to begin a word of the text, or to stand in a longer one', () => {
  const queries = ['pruefen rechnungen', '', 'ung', 'nung', 'rechnung mahnung'];
  const found = queries.map((query) => matchesQuery('Prüfung der Rechnung', query));
  expect(found).toEqual([true, true, false, true, false]);
});

test('a snippet stands around the first match, else at the start', () => {
  const text = 'one two\nthree (Äpfel) five six seven';
  expect(searchSnippet(text, 'apf', 1)).toBe('…three (Äpfel) five…');
  expect(searchSnippet(text, 'none', 2)).toBe('one two three…');
  expect(searchSnippet('Er liegt im Kellerschrank', 'schrank', 1)).toBe('…im Kellerschrank');
});

test('keywords are distinct, spelled out and no stop words', () => {
  expect(keywordQuery('Bitte die Äpfel für Max, Äpfel im Café', 'any')).toBe('"aepfel"* OR "max"* OR "cafe"*');
  expect(keywordQuery('was ist das', 'all')).toBeUndefined();
});
