import { expect, test } from 'vitest';
import { formFieldAnswer, formFieldProblem } from './form-values.ts';

test.each([
  ['12', 12],
  ['-3', -3],
  ['1,5', 1.5],
  ['1.5', 1.5],
  ['0,125', 0.125],
  ['0.125', 0.125],
  ['1200', 1200],
  ['1.2340', 1.234],
  ['01067', '01067'],
  ['4242 4242 4242 4242 42', 'Not a number. Write it like 1200 or 1.5'],
  ['123456789012345678', '123456789012345678'],
  ['12.000', 'Write 12000 or 12'],
  ['12,000', 'Write 12000 or 12'],
  ['1.500', 'Write 1500 or 1.5'],
  ['1,234', 'Write 1234 or 1,2340'],
  ['-250.000', 'Write -250000 or -250'],
  ['1.234,50', 1234.5],
  ['12 Euro', 'Not a number. Write it like 1200 or 1.5'],
  ['', null],
])('a typed %j comes to %j', (typed, meant) => {
  const field = { name: 'price', label: 'Price', kind: 'number' } as const;
  expect(formFieldProblem(field, typed) ?? formFieldAnswer(field, typed)).toBe(meant);
});

test('a number that the agent filled in goes back as it stands', () => {
  const field = { name: 'price', label: 'Price', kind: 'number', value: '12.345' } as const;
  expect([formFieldProblem(field, '12.345'), formFieldAnswer(field, '12.345')]).toEqual([undefined, '12.345']);
  expect(formFieldProblem(field, '12.346')).toBe('Write 12346 or 12.3460');
});
