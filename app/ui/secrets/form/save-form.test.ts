import { expect, test } from 'vitest';
import { blankField, fieldKey } from './form-state.ts';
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

test('a field may have its name in any language that its key can hold', () => {
  expect(['Großer Schlüssel', 'Clé d’accès', '1. PIN'].map(fieldKey)).toEqual([
    'grosser_schlussel',
    'cle_dacces',
    'pin',
  ]);
  const fields = [{ ...field(1), field: 'ключ' }];
  expect(formProblem({ name: 'Key', purpose: '', kind: 'login', fields }, {})).toMatch(/in letters from a to z$/);
});
