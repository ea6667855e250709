import { expect, onTestFinished, test, vi } from 'vitest';
import { rpc } from '../../foundation/link/rpc.ts';
import { blankField, fieldKey, startingForm } from './form-state.ts';
import { formProblem, saveForm } from './save-form.ts';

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

test('of a stored secret goes out only what the person changed', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  const call = vi.spyOn(rpc, 'call').mockResolvedValue({});
  const secret = { id: 'pin', label: 'PIN', kind: 'password' as const, route: 'logins', createdAt: 0 };
  await saveForm({ ...startingForm({ secret }), kind: 'password', value: '1234' }, { secret });
  expect(call.mock.lastCall).toEqual(['secrets.save', { id: 'pin', value: '1234' }]);
});
