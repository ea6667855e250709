import { expect, test } from 'vitest';
import { companyRoomId, isHumanId, isId, newId, taskRefPattern } from './ids.ts';

test('ids sort by their time, but for the kinds that people name', () => {
  const ids = [-5, 31, 32, 1_700_000_000_000, 1_700_000_000_001].map((at) => newId('msg', at));
  expect(ids.toSorted()).toEqual(ids);
  expect(ids[0]).toMatch(/^msg_0{9}[0-9a-hjkmnp-tv-z]{8}$/);
  expect(newId('sp')).toMatch(/^sp_[0-9a-hjkmnp-tv-z]{8}$/);
});

test.each([
  [`msg_${'0f'.repeat(16)}`, 'msg', true],
  ['task_abcd1234', 'msg', false],
  ['task_abcd123', undefined, false],
  ['task_ABCD1234', undefined, false],
  [companyRoomId, undefined, false],
])('isId(%s, %s) is %s', (id, prefix, expected) => {
  expect(isId(id, prefix)).toBe(expected);
});

test('people are told from agents', () => {
  const ids = ['human', 'owner', 'per_abcd1234', 'ag_abcd1234', 'system', '1.1.5'];
  expect(ids.filter(isHumanId)).toEqual(['human', 'owner', 'per_abcd1234']);
});

test('tasks are found in text by id or stamp, addresses and versions are not', () => {
  const text = 'See task_abcd1234 and 1.0.17. Not v1.2.3, 10.0.0.1, 0.1.2, 1.2.3a or subtask_abcd1234.';
  expect(text.match(taskRefPattern)).toEqual(['task_abcd1234', '1.0.17']);
});
