import { expect, test } from 'vitest';
import { keywordQuery } from './keywords.ts';
import { ftsQuery, matchesQuery, searchSnippet } from './search-text.ts';
import { indexText } from './unparted-words.ts';

test.each([
  ['Rechnungen prüfen', '"rechnung"* AND "pruf"*'],
  ['pruefen', '("pruef"* OR "pruf"*)'],
  ['Organisation meetings Haus tests1', '"organis"* AND "meeting"* AND "haus"* AND "tests1"*'],
  ['Straße" OR x:*', '"strass"* AND "or"* AND "x"*'],
  ['!!!', ''],
  ['会议 iPhone用户', '"会 议"* AND "iphon"* AND "用 户"*'],
])('the index is asked for %j as %j', (text, query) => {
  expect(ftsQuery(text)).toBe(query);
});

test('every word of a query has to begin a word of the text, or to stand in a longer one', () => {
  const queries = ['pruefen rechnungen', '', 'ung', 'nung', 'rechnung mahnung'];
  const found = queries.map((query) => matchesQuery('Prüfung der Rechnung', query));
  expect(found).toEqual([true, true, false, true, false]);
});

test.each([
  ['İpek Işık', 'ipek işik'],
  ['Łukasz Żółć', 'lukasz zolc'],
  ['Søren fra Ærø, Đorđe', 'soeren aero dorde'],
  ['明天的会议记录在这里', '会议记录'],
  ['来週の打ち合わせはキャンセル', '打ち合わせ キャンセル'],
  ['اجتماعُ الفريق', 'اجتماع'],
  ['ΟΔΟΣ', 'οδός'],
])('in %j the query %j is found', (text, query) => {
  expect([matchesQuery(text, query), matchesQuery(text, `${query} 明日`)]).toEqual([true, false]);
  expect(indexText(indexText(text))).toBe(indexText(text));
});

test('a snippet stands around the first match, else at the start', () => {
  const text = 'one two\nthree (Äpfel) five six seven';
  expect(searchSnippet(text, 'apf', 1)).toBe('…three (Äpfel) five…');
  expect(searchSnippet(text, 'none', 2)).toBe('one two three…');
  expect(searchSnippet('Er liegt im Kellerschrank', 'schrank', 1)).toBe('…im Kellerschrank');
  expect(
    searchSnippet(`${'Wo ist er? '.repeat(2000)}Im Schrank liegt er. ${'Ja! '.repeat(2000)}`, '"schrank*', 1),
  ).toBe('…Im Schrank liegt…');
  expect(searchSnippet('今天的天气很好，明天的会议记录在这里，请大家看一下', '会议', 1)).toBe('…，明天的会议记录在…');
});

test('keywords are distinct, spelled out and no stop words', () => {
  expect(keywordQuery('Bitte die Äpfel für Max, Äpfel im Café', 'any')).toBe('"aepfel"* OR "max"* OR "cafe"*');
  expect(keywordQuery('was ist das', 'all')).toBeUndefined();
});
