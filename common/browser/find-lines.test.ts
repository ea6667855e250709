import { expect, test } from 'vitest';
import { findLines } from './find-lines.ts';

test('a long line keeps its ref, without which it could not be used', () => {
  const line = `- link "Green tea" [url=https://shop.example/${'search/'.repeat(40)}] [ref=s17]`;
  const { lines } = findLines([line, '- button "Send" [ref=s2]'], 'green tea');
  expect(lines).toEqual([expect.stringMatching(/^- link "Green tea" .*… \[ref=s17\]$/)]);
  expect(lines[0]?.length).toBeLessThanOrEqual(240);
});
