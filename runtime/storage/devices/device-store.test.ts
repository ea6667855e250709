import { expect, test } from 'vitest';
import { numberedPc, testDevice } from '../../../tests/support/numbered-pc.ts';
import { ensureUserNumber } from '../../numbers/ensure-user-number.ts';

test('a new row is numbered for its user, unless it is an employer’s PC or nobody knows whose it is', () => {
  const { db, devices, announced } = numberedPc('home');
  ensureUserNumber(db, 'per_ann', 'human', 0);
  const stored = [
    testDevice('phone', { kind: 'phone' }),
    testDevice('anns', { joinedAs: 'colleague', personId: 'per_ann' }),
    testDevice('unknown', { joinedAs: 'colleague', personId: 'per_who' }),
    testDevice('employer', { joinedAs: 'employee' }),
    testDevice('phone', { kind: 'phone', user: 2 }),
  ].map((device) => devices.upsert(device));
  expect(stored.map(({ n, user }) => n && `${n} of ${user}`)).toEqual([
    '2 of 1',
    '3 of 2',
    undefined,
    undefined,
    '2 of 1',
  ]);
  expect(announced).toEqual(['users 2', 'devices 2', 'devices 3']);
});

test('a removed device is neither found, listed nor seen again', () => {
  const { devices } = numberedPc('home');
  devices.upsert(testDevice('attic'));
  const removed = devices.upsert(testDevice('barn', { revokedAt: 5 }));
  expect([devices.byFingerprint('barn'), devices.seen('barn', 'online', 9)]).toEqual([undefined, removed]);
  const lists = [{}, { includeRevoked: true }, { kinds: ['phone' as const], whose: 'everybody' as const }].map(
    (filter) => devices.list(filter),
  );
  expect(lists.map((list) => list.map(({ id }) => id).join())).toEqual(['home,attic', 'home,attic,barn', '']);
});

test('a device is seen now while it is online, and nothing that is written meanwhile makes this the last time', () => {
  const { devices } = numberedPc('home', 20);
  devices.upsert(testDevice('attic'));
  expect(devices.seen('attic', 'online', 9)).toMatchObject({ lastSeenAt: 20 });
  devices.patch('attic', { name: 'Loft' });
  devices.left('attic');
  expect(devices.get('attic')).toMatchObject({ name: 'Loft', status: 'offline', lastSeenAt: 9 });
});

test('a patch keeps how a PC stands to this one until it names it', () => {
  const { devices } = numberedPc('home');
  const relation = { joinedAs: 'employee', away: { reason: 'update', at: 3 } } as const;
  devices.upsert(testDevice('office', relation));
  expect(devices.patch('office', { name: 'Office' })).toMatchObject(relation);
  expect(devices.patch('office', { away: undefined })).toEqual(
    testDevice('office', { name: 'Office', joinedAs: 'employee' }),
  );
});
