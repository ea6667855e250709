import { expect, test } from 'vitest';
import { renderForTelegram, splitForTelegram } from './telegram-text.ts';

test.each([
  ['# Plan\n---\n* one\n  - two', 'Plan\n\n• one\n  • two'],
  ['**bold** __too__ *soft* ~~gone~~ 2*3*4 snake__case__name', 'bold too soft gone 2*3*4 snake__case__name'],
  ['`**code**` \\*not soft\\* a<BR/>b', '**code** *not soft* a\nb'],
  [
    '[`file.ts`](https://a.test/__init__.py) ![Map](m.png) ![](x)',
    'file.ts (https://a.test/__init__.py) [image: Map] [image]',
  ],
  ['[https://a.test](https://a.test)', 'https://a.test'],
  ['Run\n```sh\n\n  ls **  \n```\nthen', 'Run\n\n  ls **\n\nthen'],
  ['```mermaid\ngraph\n```', '[diagram – open the app]'],
  ['```ui\n{"type":"x"}\n```\n```app\n<p>\n```\nEnd', '[interactive content – open the app]\n\nEnd'],
])('%j reads as plain text', (body, text) => {
  expect(renderForTelegram(body)).toBe(text);
});

test('a long text is cut where a reader would pause, and never within a character', () => {
  expect(splitForTelegram('aaaa\n\nbb cc\ndd', 8)).toEqual(['aaaa', 'bb cc\ndd']);
  expect(splitForTelegram('a\n\nbbbb cc', 8)).toEqual(['a\n\nbbbb', 'cc']);
  expect(splitForTelegram('aaaaaaa😀b', 8)).toEqual(['aaaaaaa', '😀b']);
  expect(splitForTelegram(`x: ${'long '.repeat(2000)}`).map(({ length }) => length <= 4096)).toEqual([
    true,
    true,
    true,
  ]);
});
