import { expect, test } from 'vitest';
import { numberedPc, testDevice } from '../../tests/support/numbered-pc.ts';
import { SyncSeen } from '../sync/records/sync-seen.ts';
import { newRecordId } from './new-record-id.ts';
import { replaceSelf } from './replace-self.ts';

test.each([
  ['with the number that it was given', 5, 5],
  ['with another, while a device that only this PC knows has that', 2, 3],
])('a PC goes on as a new device %s, and all it made keeps its ids', (_, given, taken) => {
  const { db, devices, numbers, hire } = numberedPc('laptop');
  devices.upsert(testDevice('phone', { kind: 'phone' }));
  const agent = hire('Mia', 1);
  new SyncSeen(db).raise(1, { '1.1': 7 });
  replaceSelf(db, testDevice('laptop again'), { n: given, user: 1, addedAt: 9 }, 10);

  expect(numbers.self()).toEqual({ user: 1, device: taken });
  expect(numbers.device(1)).toMatchObject({ ref: 'laptop', removedAt: 10 });
  expect([numbers.userOf(agent)?.ref, newRecordId(db, 'task', 10, 'human')]).toEqual(['1.1.1', `1.${taken}.2`]);
  expect(new SyncSeen(db).all()).toEqual({ [taken]: { '1.1': 7 } });
});
