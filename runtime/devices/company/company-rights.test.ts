import { expect, onTestFinished, test, vi } from 'vitest';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { newKeyPair, rawPublicKey, signData } from '../../storage/devices/keys.ts';
import type { PeerHandler } from '../link/peer-method-roles.ts';
import { admitDevice } from './admit-device.ts';
import { CompanyIsland } from './company-island.ts';
import { CompanyKey } from './company-key.ts';
import { mayAddDevice, mayRemoveDevices } from './company-rights.ts';
import { type DeviceRow, rowText, type UserRow } from './signed-formats.ts';

function key() {
  const { publicKey, privateKey } = newKeyPair();
  const sign = (text: string) => toBase64Url(signData(privateKey, Buffer.from(text)));
  return { key: toBase64Url(rawPublicKey(publicKey)), sign };
}

/** The company of a CEO (1), with the member Ann and her PC. */
async function company() {
  const services = await testServices();
  const { numbers, people } = services;
  people.ensureOwner();
  const ann = people.save({ name: 'Ann' });
  const annsPc = key();
  const user = numbers.userOf(ann.id)?.n ?? 0;
  const pc = { n: 8, user, kind: 'pc' as const, name: "Ann's PC", key: annsPc.key, ref: 'dev_annspc00000', addedAt: 1 };
  numbers.put({ list: 'devices', entry: { ...pc, commOnly: false } });
  services.pcs.emit(pc.ref);
  const newcomer = key();
  const row = (device: Partial<DeviceRow>, who?: Partial<UserRow>) => {
    const given = {
      device: { ...pc, n: 9, name: 'New', ref: 'dev_newcomer00', key: newcomer.key, ...device },
      user: who && { n: user, kind: 'human' as const, name: 'Ann', role: 'member' as const, ref: ann.id, ...who },
      by: annsPc.key,
    };
    return { ...given, sig: annsPc.sign(rowText(given)) };
  };
  const admit = (rows: object[]) =>
    admitDevice(services, { isGone: () => false }, rows as never, {
      publicKey: newcomer.key,
      deviceId: 'dev_newcomer00',
      kind: 'pc',
    });
  return { services, numbers, user, annsPc, newcomer, row, admit };
}

test('a member’s PC adds that member’s own devices, and nobody else', async () => {
  const { numbers, user, annsPc, newcomer, row, admit } = await company();
  const refusal = (target: number | 'new', kind: 'company' | 'personal') =>
    mayAddDevice(numbers, annsPc.key, target, kind);
  expect(refusal(user, 'personal')).toBeUndefined();
  for (const target of [user, 'new'] as const) expect(refusal(target, 'company')).toContain('by My ID');
  expect(refusal(1, 'personal')).toContain('Only a device of that person');
  expect(mayRemoveDevices(numbers, annsPc.key)).toContain('Only a device of a CEO');

  expect(await admit([row({ user: 1 })])).toBe(false);
  expect(await admit([row({ user: 1 }, { n: 1, ref: 'human', role: 'ceo' })])).toBe(false);
  expect(await admit([{ ...row({}), sig: annsPc.sign('another text') }])).toBe(false);
  expect(await admit([row({ user: 77 }, { n: 77, ref: 'per_bob00000', name: 'Bob' })])).toBe(false);
  expect(numbers.deviceByKey(newcomer.key)).toBeUndefined();
});

type Services = Awaited<ReturnType<typeof company>>['services'];

/** This PC in the company, and how Ann's PC tells it what it knows. */
async function islandOf(services: Services) {
  const handlers = new Map<string, PeerHandler>();
  vi.spyOn(services.devices, 'register').mockImplementation((name, handler) => void handlers.set(name, handler));
  const island = new CompanyIsland(services, async () => {});
  await island.start();
  onTestFinished(() => island.stop());
  const tell = (state: object) =>
    handlers.get('company.state')?.(state, 'dev_annspc00000', new AbortController().signal);
  return { island, tell };
}

test('members’ PCs do not push out the words on which others let this PC in', async () => {
  const { services, annsPc } = await company();
  const { island, tell } = await islandOf(services);
  const { deviceId: ref } = services.identity;
  const device = { n: 1, user: 1, kind: 'pc' as const, name: 'Home', key: island.selfKey, ref, addedAt: 1 };
  const said = { device, by: annsPc.key };
  const rows = [{ ...said, sig: annsPc.sign(rowText(said)) }];
  await tell({ rows });
  expect(island.signed.rows).toEqual([]);
});

test('a member’s PC does not name the company anew on an owner’s PC whose keychain was locked as it joined', async () => {
  const { services } = await company();
  const { island, tell } = await islandOf(services);
  const key = await new CompanyKey(await testServices()).make();
  await tell({ key: { ...key, gen: Number.MAX_SAFE_INTEGER } });
  expect(island.keys.pub).toBeUndefined();
});

test('a person who is out no longer sees this PC at the meeting server', async () => {
  const { services, numbers, user, annsPc } = await company();
  const { island } = await islandOf(services);
  expect(island.relay().removed).toEqual([]);
  services.people.revoke(numbers.user(user)?.ref ?? '');
  expect(island.relay().removed).toEqual([sha256Hex(fromBase64Url(annsPc.key))]);
});

test('a newcomer takes no number that somebody has here', async () => {
  const { services, numbers, user, newcomer, row, admit } = await company();
  const before = numbers.lists();
  expect(await admit([row({ n: numbers.self()?.device, addedAt: 0 })])).toBe(true);
  expect(numbers.lists()).toMatchObject({
    users: expect.arrayContaining(before.users),
    devices: expect.arrayContaining(before.devices),
  });
  expect(services.pcs.store.byFingerprint(sha256Hex(fromBase64Url(newcomer.key)))).toMatchObject({
    personId: numbers.user(user)?.ref,
  });
});

test('a second device of the member comes in on the word of the first, until the member goes', async () => {
  const { services, numbers, user, newcomer, row, admit, annsPc } = await company();
  expect(await admit([row({}, {})])).toBe(true);
  expect(numbers.deviceByKey(newcomer.key)).toMatchObject({ user });
  services.people.revoke(numbers.user(user)?.ref ?? '');
  expect(mayAddDevice(numbers, annsPc.key, user, 'personal')).toContain('not in the company');
});
