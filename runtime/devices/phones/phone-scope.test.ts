import { expect, test } from 'vitest';
import type { Device } from '../../../common/records/device.ts';
import type { PersonRole } from '../../../common/records/person.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { phoneScope } from './phone-scope.ts';

const device = { kind: 'device', deviceId: 'Phone', secure: true };
const person = { kind: 'person', deviceId: 'Phone', secure: true, role: 'member' };

interface Case {
  /** Without one it is the owner's. */
  role?: PersonRole;
  phone?: Partial<Device>;
  isRemoved?: boolean;
  isRevoked?: boolean;
}

test.for<[string, Case, object | undefined]>([
  ['the owner’s', {}, device],
  ['a member’s', { role: 'member' }, person],
  ['another CEO’s', { role: 'ceo' }, { ...person, role: 'ceo' }],
  ['one whose person has left', { role: 'ceo', isRevoked: true }, undefined],
  ['a removed one', { phone: { status: 'revoked', revokedAt: 1 } }, undefined],
  ['one that the company has removed', { isRemoved: true }, undefined],
  ['a PC', { phone: { kind: 'pc' } }, undefined],
  ['one with the web app only', { phone: { publicKey: undefined } }, undefined],
])('a phone calls as whom it belongs to: %s', async ([, { role, phone, isRemoved = false, isRevoked }, expected]) => {
  const services = await testServices();
  const { people, pcs, devices, numbers } = services;
  const id = role && people.save({ name: 'Ann', role }).id;
  if (id) people.joinedWith(id, { id: 'Phone', name: 'Phone' });
  const user = id === undefined ? undefined : numbers.userOf(id)?.n;
  pcs.store.upsert(testDevice('Phone', { kind: 'phone', personId: id, user, ...phone }));
  pcs.emit('Phone');
  if (id && isRevoked) people.revoke(id);
  devices.hooks.company = { ids: () => ({}), rows: () => [], admit: async () => false, isRemoved: () => isRemoved };
  expect(phoneScope(services, 'Phone')).toEqual(expected && { ...expected, ...(id && { personId: id }) });
});
