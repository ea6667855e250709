import { expect, test } from 'vitest';
import { caretQuery } from './caret-query.ts';

test.each([
  ['/ta|', { kind: 'slash', query: 'ta', start: 0 }],
  ['a /ta|', undefined],
  ['/Ta|', undefined],
  ['Ask @Jö| now', { kind: 'mention', query: 'Jö', start: 4 }],
  [`${'long '.repeat(40)}\n@|`, { kind: 'mention', query: '', start: 201 }],
  ['mail@exa|', undefined],
  ['https://a.example/@ann|', undefined],
  ['请＠李|看', { kind: 'mention', query: '李', start: 1 }],
  ['@Ann |', undefined],
])('at the caret of %j', (text, found) => {
  expect(caretQuery(text.replace('|', ''), text.indexOf('|'))).toEqual(found);
});
