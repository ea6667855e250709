import { expect, test } from 'vitest';
import { parseSecretsText } from './parse-secrets-text.ts';

test.each<[string, Record<string, string> | undefined]>([
  ['\uFEFF# keys\r\nexport A=1 # one\r\n\r\n  b.c: x#y\nD=', { A: '1', 'b.c': 'x#y', D: '' }],
  ['A="one\ntwo\\n\\"\\\\n\\t" # note\nB=\'\\n\'', { A: 'one\ntwo\n"\\n\\t', B: '\\n' }],
  ['{" A ": " 1 "}', { A: ' 1 ' }],
  ['{"A": 1}', undefined],
  ['{"": "1"}', undefined],
  ['A=1\nplain words', undefined],
  ['https://example.com', undefined],
  ['A="open', undefined],
  ['A="1" more', undefined],
  ['# nothing', undefined],
])('%j', (text, pairs) => {
  expect(parseSecretsText(text)).toEqual(pairs && Object.entries(pairs).map(([name, value]) => ({ name, value })));
});
