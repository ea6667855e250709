import { expect, test } from 'vitest';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';

test('what the numbers lists say of a user or a device is announced when it changes, and only then', async () => {
  const { services, heard, ben, mara, ann } = await testCompany();
  const { agents, people, settings, numbers, pcs } = services;
  const number = (ref: string) => numbers.userOf(ref)?.n;
  // Ann was stored past the services, so she gets her number when it is first asked for.
  number(ann);
  const [phone, announced] = [pcs.store.upsert(testDevice('phone', { kind: 'phone' })), heard('numbers.changed')];
  const told = (change: () => unknown) => {
    announced.length = 0;
    change();
    return announced.map(({ list, n }) => [list, n]);
  };

  expect(told(() => agents.update(ben, { name: 'Benno' }))).toEqual([['users', number(ben)]]);
  expect(told(() => agents.update(ben, { skills: ['sums'] }))).toEqual([]);
  expect(told(() => agents.archive(mara))).toContainEqual(['users', number(mara)]);
  expect(told(() => people.save({ id: ann, title: 'Cook' }))).toEqual([['users', number(ann)]]);
  expect(told(() => settings.update({ profile: { name: 'Rita' } }))).toEqual([['users', number('human')]]);
  expect(told(() => settings.update({ preferences: { theme: 'dark' } }))).toEqual([]);

  pcs.store.patch(phone.id, { revokedAt: 1 });
  expect(told(() => pcs.emit(phone.id))).toEqual([['devices', phone.n]]);
});
