import { expect, test } from 'vitest';
import { is } from './is.ts';
import * as read from './params.ts';

type Reader = (params: read.Params, key: string) => unknown;

const short: Reader = (params, key) => read.readString(params, key, { max: 3 });
const digit: Reader = (params, key) => read.readNumber(params, key, { min: 0, max: 9 });
const level: Reader = is.oneOf(['low', 'high']).maybe().read;
const small: Reader = (params, key) => read.rejectOversizedParam(key, params[key], 1024);

test.each<[Reader, unknown, string]>([
  [short, 5, 'a string'],
  [short, '     ', 'a non-empty string'],
  [short, 'four', 'at most 3 characters'],
  [short, 'a\rb', 'a single line'],
  [digit, '5', 'a number'],
  [digit, Number.NaN, 'a number'],
  [digit, 2.5, 'an integer'],
  [digit, -1, 'a number ≥ 0'],
  [digit, 10, 'a number ≤ 9'],
  [level, 'High', 'one of low, high'],
  [small, 1n, 'JSON data of at most 1 KB'],
  [read.readId, '../x', 'an id'],
  [read.readFileId, 'A'.repeat(64), 'a file id'],
  [is.boolean.maybe().read, 0, 'true or false'],
  [read.readIdList, undefined, 'a list of ids'],
  [read.readIdList, Array(201).fill('a'), 'at most 200 entries'],
  [read.readMemberIds, [`ext:${'x'.repeat(157)}`], 'a list of member ids'],
  [read.readStringList, Array(101).fill(''), 'a list of at most 100 strings'],
  [read.readStringList, ['a\0'], 'strings of at most 200 characters'],
  [read.readObject, [], 'an object'],
])('%o refuses %o: expected %s', (reader, x, expected) => {
  const refusal = {
    code: 'bad_request',
    message: `Invalid parameter "x": expected ${expected}.`,
    details: { param: 'x' },
  };
  expect(() => reader({ x }, 'x')).toThrow(expect.objectContaining(refusal));
});

test.each<[Reader, unknown, unknown]>([
  [short, ' a ', ' a '],
  [digit, 0, 0],
  [level, null, undefined],
  [is.boolean.maybe().read, false, false],
  [read.readIdList, ['1.1.2', 'human', '1.1.2'], ['1.1.2', 'human']],
  [read.readMemberIds, ['ext:Ada L.'], ['ext:Ada L.']],
  [read.readStringList, ['', '', 'a\tb'], ['', '', 'a\tb']],
])('%o reads %j as %j', (reader, x, expected) => {
  expect(reader({ x }, 'x')).toEqual(expected);
});

test('an unknown key is named with its place', () => {
  expect(() => read.rejectUnknownParams({ name: 1, x: 1 }, ['name', 'title'], 'patch')).toThrow(
    'Invalid parameter "patch.x": expected one of name, title.',
  );
});
