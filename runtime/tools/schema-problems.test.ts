import { expect, test } from 'vitest';
import type { JsonSchema } from '../../common/fields/json-schema.ts';
import { schemaProblems } from './schema-problems.ts';

const schema: JsonSchema = {
  type: 'object',
  additionalProperties: false,
  properties: {
    name: { type: 'string', minLength: 2, maxLength: 3 },
    count: { type: ['number', 'null'], minimum: 0, maximum: 9 },
    level: { type: 'string', enum: ['low', null] },
    steps: {
      type: 'array',
      minItems: 1,
      maxItems: 2,
      items: {
        type: 'object',
        required: ['id'],
        properties: { id: { const: 1, description: '1 alone' } },
        additionalProperties: false,
      },
    },
    marks: { type: 'object', additionalProperties: { type: 'integer' } },
    when: { anyOf: [{ type: 'integer' }, { type: 'string', maxLength: 1 }] },
  },
};

test.each<[unknown, ...string[]]>([
  [undefined],
  [{ name: 'abc', count: 0, level: null, steps: [{ id: 1 }], marks: { a: 1 }, when: 'x' }],
  [[], 'arguments: expected object, got array'],
  [{ name: null, count: '1' }, 'name: expected string, got null', 'count: expected number or null, got string'],
  [
    { name: 'a', count: -0.5, steps: [] },
    'name: too short (min 2)',
    'count: must be >= 0',
    'steps: needs at least 1 items',
  ],
  [
    { name: 'abcd', count: 10, steps: [1, 2, 3] },
    'name: too long (max 3)',
    'count: must be <= 9',
    'steps: at most 2 items',
  ],
  [{ steps: 'one' }, 'steps: expected array, got string. Each item has id (1 alone)'],
  [{ steps: ['one'] }, 'steps[0]: expected object, got string. It has id (1 alone)'],
  [{ level: 'Low', marks: { a: 1.5 } }, 'level: must be one of "low", null', 'marks.a: expected integer, got number'],
  [
    { steps: [{ id: 2 }, { x: 1 }] },
    'steps[0].id: must be one of 1',
    'steps[1].id: required',
    'steps[1].x: unknown property – steps[1] takes id',
  ],
  [{ when: 'xy' }, 'when: too long (max 1)'],
  [{ when: true }, 'when: expected integer or string, got boolean'],
  [{ constructor: 1 }, 'constructor: unknown property – the tool takes name, count, level, steps, marks, when'],
])('%j', (value, ...problems) => expect(schemaProblems(value, schema)).toEqual(problems));

test('stops after eight problems', () => {
  expect(schemaProblems({ marks: { ...Array(12).fill('x') } }, schema)).toHaveLength(8);
});
