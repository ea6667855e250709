import { expect, test } from 'vitest';
import { parseLenientJson } from './parse-lenient-json.ts';

const nested = (levels: number) => `${'['.repeat(levels)}1${']'.repeat(levels)}`;

test.each<[string, unknown[]]>([
  ["\ufeff{a: 'x', 2nd-key = `y`,, }", [{ a: 'x', '2nd-key': 'y' }]],
  ['{ // one\n a: True # two\n /* three */ b:\u00a0None "c": nil }', [{ a: true, b: null, c: null }]],
  ['{“a”: „b“, “c": ″d″}', [{ a: 'b', c: 'd' }]],
  ['{"a": "he said “no”"}', [{ a: 'he said “no”' }]],
  ['{"a”: "b”}', [{ a: 'b' }]],
  ['[-0x1F, +1_000, .5, 2., 1e3,, ]', [[-31, 1000, 0.5, 2, 1000]]],
  ['[{} [] "a" "b"]', [[{}, [], 'a', 'b']]],
  ['"a\nb\\n\\u00e4\\q\\\r\nc // d"', ['a\nb\näqc // d']],
  ['{};{},\n\n{}{};', [{}, {}, {}, {}]],
  ['{"__proto__": {"a": 1}, constructor: 1, prototype: 2, b: 3}', [{ b: 3 }]],
  [nested(64), [JSON.parse(nested(64))]],
])('reads %j', (text, values) => {
  expect(parseLenientJson(text)).toStrictEqual(values);
});

test.each([
  [' // nothing', 'empty block'],
  ['{a: 1', 'missing "}" at position 5'],
  ['[1,', 'missing "]" at position 3'],
  ['{a:', 'unexpected end (block cut off?) at position 3'],
  ['{a: 1 2}', 'expected "," or "}" but found "2" at position 6'],
  ['[1 2]', 'expected "," or "]" but found "2" at position 3'],
  ['{a 1}', 'missing ":" after "a" at position 3'],
  ['{[]}', 'unexpected "[" where a key was expected at position 1'],
  ['{a: <b>}', 'unexpected "<" at position 4'],
  ['{a: constructor}', 'unquoted text "constructor" at position 4'],
  ['[1e999]', 'bad number at position 1'],
  ['[-]', 'bad number at position 1'],
  ['"\\u12"', 'bad \\u escape at position 3'],
  ['"a\\', 'unclosed string at position 3'],
  ['[] /* a', 'unclosed comment at position 3'],
  [nested(65), 'nesting too deep at position 65'],
  ['{"a”: oops}', 'unclosed string at position 11'],
])('refuses %j', (text, message) => {
  expect(() => parseLenientJson(text)).toThrow(expect.objectContaining({ name: 'LenientJsonError', message }));
});
