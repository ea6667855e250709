import { expect, test } from 'vitest';
import { meantWord } from './usual-words.ts';

test.each<[said: string, taken: string, meant?: string]>([
  ['Completed', 'open waiting done dropped', 'done'],
  ['running', 'done active todo failed', 'active'],
  ['pending', 'open waiting done'],
  ['ok', 'done active todo failed', 'done'],
  ['ok', 'open waiting done dropped'],
  ['low', 'normal high urgent', 'normal'],
  ['low', 'normal push quiet'],
  ['default', 'low medium high', 'medium'],
  ['default', 'auto low medium high'],
  ['auto', 'low medium high'],
  ['document', 'file link note', 'file'],
  ['file', 'image document other'],
  ['constructor', 'open done'],
])('"%s" among %s', (said, taken, meant) => {
  expect(meantWord(said, taken.split(' '))).toBe(meant);
});
