import { writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { FakeHost } from '../../fakes/fake-host.ts';
import { databaseAt } from '../../tests/support/database-at.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';
import { verifySignature } from '../storage/devices/keys.ts';
import { runtimeKeyFile } from '../storage/host/runtime-key.ts';
import { KvStore } from '../storage/kv-store.ts';
import { computerName } from './computer-name.ts';
import { DeviceIdentity } from './device-identity.ts';

async function startedOnce() {
  const [db, log, clock] = [databaseAt(), memoryLog(), new ManualClock()];
  const host = new FakeHost({ dataDir: tempFolder(), resourcesDir: '' });
  const kv = new KvStore(db);
  const load = () => DeviceIdentity.load({ db, host, clock, log });
  const record = () => kv.get<object>('device', 'identity');
  const alter = (fields: object) => kv.set('device', 'identity', { ...record(), ...fields }, 0);
  return { first: await load(), load, record, alter, kv, host, log, devices: new DeviceStore(db) };
}

const lostKey = { privateCipher: 'AAAA' };

test('a PC keeps its key, name and number from start to start', async () => {
  const { first, load, record, alter, devices, log } = await startedOnce();
  devices.patch(first.deviceId, { name: 'Study', status: 'offline' });
  alter({ keyHost: undefined });
  const second = await load();

  const data = Buffer.from('hello');
  const verifies = (key: Uint8Array, bytes: Uint8Array) => verifySignature(key, bytes, second.sign(data));
  expect(verifies(first.publicKey, data)).toBe(true);
  expect([verifies(first.publicKey, data.subarray(1)), verifies(first.publicKey.subarray(1), data)]).toEqual([
    false,
    false,
  ]);
  expect(devices.list()).toMatchObject([
    { id: first.deviceId, name: 'Study', status: 'online', self: true, n: 1, user: 1 },
  ]);
  expect([record(), log.problems()]).toMatchObject([{ keyHost: 'desktop' }, []]);
});

test('a PC that nobody knows replaces a lost key under the same id and keeps the old record', async () => {
  const { first, load, record, alter, kv, devices, log } = await startedOnce();
  alter(lostKey);
  const lost = record();
  const { deviceId, fingerprint } = await load();
  expect([deviceId, fingerprint === first.fingerprint]).toEqual([first.deviceId, false]);
  expect([devices.self()?.fingerprint, kv.get('device', 'identity-before-recovery')]).toEqual([fingerprint, [lost]]);
  expect(log.problems()).toEqual(['unpaired device identity key replaced; device ID kept']);
});

type Pc = Awaited<ReturnType<typeof startedOnce>>;

test.each([
  ['another kind of host sealed it', true, (pc: Pc) => pc.alter({ keyHost: 'node' })],
  [
    'the headless runtime’s key lies in the folder',
    true,
    (pc: Pc) => writeFileSync(runtimeKeyFile(pc.host.app.dataDir), ''),
  ],
  ['a device once knew this PC', false, (pc: Pc) => pc.devices.upsert(testDevice('phone', { revokedAt: 1 }))],
  ['the host cannot open a new one either', false, (pc: Pc) => vi.spyOn(pc.host, 'decrypt').mockResolvedValue('')],
])('a key that does not open is not replaced when %s', async (_, wrongHost, arrange) => {
  const pc = await startedOnce();
  pc.alter(lostKey);
  arrange(pc);
  const before = pc.record();
  await expect(pc.load()).rejects.toMatchObject({ name: 'IdentityKeyUnavailable', wrongHost });
  expect(pc.record()).toEqual(before);
});

test.each([
  ['linux', 'box.local', 'Never asked', 'box.local'],
  ['darwin', 'box.local', ' Rita’s Mac\n', 'Rita’s Mac'],
  ['darwin', 'box.LOCAL', '', 'box'],
  ['darwin', '.local', '', '.local'],
] as const)('on %s the host %s that answers %j is named %s', (platform, host, answer, name) => {
  expect(computerName(platform, host, () => answer)).toBe(name);
});
