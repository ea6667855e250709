import { expect, test } from 'vitest';
import { toolSchema } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import type { Bound } from '../../../common/records/agent-columns.ts';
import { checkBound, plainArgument, withPlainArguments } from './plain-fields.ts';

test.each<[Bound, object, unknown, unknown[], unknown[]]>([
  [{ upTo: 3 }, { type: 'string', maxLength: 3 }, 'abc', [' ', '', null], ['abcd', 7]],
  [{ oneOf: ['a', 'b'] }, { type: 'string', enum: ['', 'a', 'b'] }, 'b', ['', null], ['c', false]],
  ['yes or no', { type: 'boolean' }, true, [false, null], ['', 1]],
])('%j bounds what agents send and what is kept', (bound, schema, kept, none, refused) => {
  expect(toolSchema({ field: plainArgument(bound) })).toMatchObject({ properties: { field: schema } });
  expect(checkBound(bound, kept, 'field')).toBe(kept);
  for (const value of none) expect(checkBound(bound, value, 'field')).toBeUndefined();
  for (const value of refused) expect(() => checkBound(bound, value, 'field')).toThrow('field');
});

test('a plain field without an argument of its own gets one', () => {
  const { properties } = toolSchema(withPlainArguments({ team: is.text().about('Mine') }));
  expect(properties).toEqual({
    team: { type: 'string', description: 'Mine' },
    look: { type: 'string', maxLength: 240 },
  });
});
