import { expect, test } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ColleagueTokens } from './colleague-tokens.ts';
import { DeviceStore } from './device-store.ts';
import { DeviceTokens } from './device-tokens.ts';
import { ProvenKey } from './token-rows.ts';

function setUp() {
  const [db, clock] = [databaseAt(), new ManualClock(100)];
  return { db, clock, devices: new DeviceTokens(db, clock), people: new ColleagueTokens(db, clock) };
}

test('a token is stored only as its hash and opens only its own door', () => {
  const { db, devices, people } = setUp();
  const ofDevice = devices.issueDevice('phone', 'Phone');
  const { token, ...ids } = people.issue('per_ann', 'Laptop');
  const stored = JSON.stringify(db.all('SELECT * FROM tokens'));
  expect([stored.includes(ofDevice), stored.includes(token)]).toEqual([false, false]);

  expect(devices.authenticate(ofDevice)).toEqual({ kind: 'device', deviceId: 'phone' });
  expect(people.authenticate(token)).toEqual({ personId: 'per_ann', ...ids });
  expect(devices.devices()).toEqual([{ deviceId: 'phone', name: 'Phone', createdAt: 100, lastUsedAt: 100 }]);
  for (const wrong of [token, `${ofDevice}x`, '', undefined]) expect(devices.authenticate(wrong)).toBeUndefined();
  expect(people.authenticate(ofDevice)).toBeUndefined();
});

test('a device token ends when it expires or is revoked', () => {
  const { db, clock, devices } = setUp();
  const [expiring, revoked] = [devices.issueDevice('tab'), devices.issueDevice('phone')];
  db.run("UPDATE tokens SET expires_at = 101 WHERE device_id = 'tab'");
  expect([devices.revokeDevice('phone'), devices.authenticate(expiring)?.deviceId]).toEqual([1, 'tab']);
  clock.advance(1);
  expect([expiring, revoked].map((token) => [devices.authenticate(token), devices.isRevoked(token)])).toEqual([
    [undefined, false],
    [undefined, true],
  ]);
});

test('a person lists and revokes their own devices only, also after the rows were patched', () => {
  const { db, clock, people } = setUp();
  const lost = people.issue('per_ann', 'Lost');
  clock.advance(1);
  const [kept, bobs] = [people.issue('per_ann', ''), people.issue('per_bob', 'Bob’s')];
  new DeviceStore(db).patch(lost.deviceId, { status: 'online' });
  expect(people.devices('per_ann').map(({ name }) => name)).toEqual(['Lost', 'Browser']);

  expect([bobs, lost].map(({ deviceId }) => people.revokeDevice('per_ann', deviceId))).toEqual([0, 2]);
  const state = ({ token, tokenId, deviceId }: typeof lost) =>
    [people.authenticate(token), people.live(tokenId), people.deviceLive(deviceId), !people.isRevoked(token)].map(
      Boolean,
    );
  expect([lost, kept, bobs].map(state)).toEqual([false, true, true].map((live) => Array(4).fill(live)));
});

test('all tokens and invitations of a person are revoked or removed together', () => {
  const { db, people } = setUp();
  const [anns, bobs] = [people.issue('per_ann', ''), people.issue('per_bob', '')];
  insertRows(db, 'tokens', { id: 'invite', hash: 'a', kind: 'person-invite', scope: { personId: 'per_ann' } });
  insertRows(db, 'tokens', { id: 'torn', hash: 'b', kind: 'person', scope: '{' });
  expect([people.revokeAll('per_ann'), people.isRevoked(anns.token)]).toEqual([2, true]);
  expect([people.removeAll('per_ann'), people.isRevoked(anns.token), people.live(bobs.tokenId)]).toEqual([
    2,
    false,
    true,
  ]);
});

test('a token brings in a few keys until one of them is used', () => {
  const { db, clock, devices } = setUp();
  devices.issueDevice('tab');
  const keys = Array.from({ length: 30 }, (_, n) => new ProvenKey(`key-${n}`));
  for (const key of keys) {
    clock.advance(1);
    devices.addKey(key, 'tab');
  }
  expect(db.all('SELECT id FROM tokens')).toHaveLength(9);
  expect([keys[0], keys[29]].map((key) => devices.authenticate(key)?.deviceId)).toEqual([undefined, 'tab']);
});
