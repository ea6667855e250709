import { expect, test } from 'vitest';
import { blankField } from './form-state.ts';
import { formProblem } from './save-form.ts';

const field = (length: number) => ({ ...blankField(), field: 'password', value: 'x'.repeat(length) });

test.each([
  [{ kind: 'token' as const, value: 'x'.repeat(16_384) }, undefined],
  [{ kind: 'token' as const, value: 'x'.repeat(16_385) }, 'at most 16,384 characters'],
  [{ kind: 'login' as const, fields: [field(4096)] }, undefined],
  [{ kind: 'login' as const, fields: [field(4096), field(4097)] }, 'Password is too long to be kept whole'],
])('a secret that is too long is refused whole', (form, problem) => {
  const said = formProblem({ name: 'Key', purpose: '', ...form }, {});
  expect(said).toEqual(problem && expect.stringContaining(problem));
});
