import { expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceKind } from '../../../common/records/device.ts';
import { PlayedMeetingServer } from '../../../fakes/meeting-server/played-meeting-server.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { companyIdOf } from '../company/company-id-code.ts';
import { certText } from '../company/signed-formats.ts';
import { testDevice } from '../link/link.test-support.ts';
import { RelayManager } from './relay-manager.ts';

const company = testDevice('');
const companyKey = toBase64Url(company.publicKey);
const phones = {
  accept: vi.fn(async () => {}),
  acceptDirect: async () => '',
  acceptUnknown: vi.fn(async () => {}),
  traffic: () => [],
  onChange: () => () => {},
  prune: vi.fn(),
};

/** A PC of the company that the meeting server may show, under the company's ID. */
async function pc(server?: PlayedMeetingServer) {
  const services = await testServices();
  const { identity, settings } = services;
  const unsigned = { company: companyKey, device: 1, user: 1, key: toBase64Url(identity.publicKey) };
  const cert = { ...unsigned, sig: toBase64Url(company.sign(Buffer.from(certText(unsigned)))) };
  const handle = vi.fn(async () => ({ status: 200, body: { ok: true, kind: 'company' } }));
  const { deviceId, fingerprint } = identity;
  const pairing = { findable: () => true, wellKnown: () => ({ deviceId, name: 'Home', fingerprint }), handle };
  const island = { relay: () => ({ cert, users: [1], removed: [] }), isRemoved: () => false, onChange: () => () => {} };
  const start = () => {
    const manager = new RelayManager({ services, island, pairing, phones, port: () => undefined });
    manager.start();
    onTestFinished(() => manager.stop());
    return manager;
  };
  settings.update({ devices: { relay: server?.url ?? '' } });
  return { services, start, handle, deviceId, fingerprint, publicKey: unsigned.key };
}

async function meetingServer(): Promise<PlayedMeetingServer> {
  const server = await PlayedMeetingServer.start();
  onTestFinished(() => server.close());
  return server;
}

type Pc = Awaited<ReturnType<typeof pc>>;

type Known = Pick<Pc, 'deviceId' | 'fingerprint' | 'publicKey'>;

function know(at: Pc, { deviceId, fingerprint, publicKey }: Known, kind: DeviceKind = 'pc', lastSeenAt?: number): void {
  at.services.pcs.store.upsert({
    id: deviceId,
    name: 'Other',
    kind,
    role: 'home',
    self: false,
    fingerprint,
    publicKey,
    lastSeenAt,
    caps: {},
    addresses: [],
    status: 'offline',
    pairedAt: 1,
  });
  at.services.devices.emit(deviceId);
}

test('a PC is found by its ID and asked to let another join, also after it has started again', async () => {
  const server = await meetingServer();
  const [home, laptop] = [await pc(server), await pc(server)];
  const atHome = home.start();
  const { find, post } = bound(laptop.start());
  await vi.waitFor(() => expect(server.present).toHaveLength(2));

  const found = await find(companyIdOf(companyKey));
  const address = `relay:${home.fingerprint}`;
  expect(found).toContainEqual(expect.objectContaining({ deviceId: home.deviceId, addresses: [address] }));
  const ask = (pub: string) => post(address, { kind: 'remote1', device: { pub } }, { timeoutMs: 5000 });
  expect(await ask(laptop.publicKey)).toEqual({ ok: true, kind: 'company' });
  expect(home.handle).toHaveBeenCalledWith(expect.anything(), {
    address: expect.stringMatching(/^relay:[0-9a-f]{16}$/),
  });
  expect(await ask(home.publicKey)).toMatchObject({ error: { code: 'bad_request' } });
  expect(await post(address, { kind: 'remote4' }, { timeoutMs: 5000 })).toMatchObject({ ok: false });
  expect(home.handle).toHaveBeenCalledOnce();

  atHome.stop();
  const again = home.start();
  await vi.waitFor(() => expect(again.state().status).toBe('connected'));
  expect(await ask(laptop.publicKey)).toEqual({ ok: true, kind: 'company' });
});

test('says that there is no meeting server to search at', async () => {
  const { find } = bound((await pc()).start());
  await expect(find('123456782')).rejects.toThrow('Meeting server off (devices.relay)');
});

test('of two PCs that know each other one dials when the other comes, and strangers both do', async () => {
  const server = await meetingServer();
  const pcs = [await pc(server), await pc(server)].sort((a, b) => (a.deviceId < b.deviceId ? -1 : 1));
  const [smaller, larger] = pcs as [Pc, Pc];
  const dials = pcs.map(({ services }) => vi.spyOn(services.devices, 'connect').mockResolvedValue());
  know(smaller, larger, 'pc', 1);
  know(larger, smaller, 'pc', 1);
  const managers = pcs.map(({ start }) => start());
  await vi.waitFor(() => expect(managers.map((manager) => manager.state().peersOnline)).toEqual([1, 1]));
  expect(dials.map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});

test('a phone is named to the meeting server also in a company of many PCs', async () => {
  const home = await pc();
  const publicKey = toBase64Url(testDevice('').publicKey);
  const device = (n: number) => ({ deviceId: `dev_${n}`, fingerprint: String(n).padStart(64, '0'), publicKey });
  for (let n = 0; n < 70; n++) know(home, device(n));
  know(home, device(99), 'phone');
  const { client } = home.start();
  const setPeers = vi.spyOn(client, 'setPeers');
  know(home, device(100));
  await vi.waitFor(() => expect(setPeers).toHaveBeenCalled());
  expect(setPeers.mock.lastCall?.[0]).toContainEqual(expect.objectContaining({ fingerprint: device(99).fingerprint }));
});

test('a phone that was removed is gone from the meeting server after its last messages', async () => {
  const server = await meetingServer();
  const [home, phone] = [await pc(server), await pc(server)];
  know(home, phone, 'phone');
  const manager = home.start();
  const pins = vi.spyOn(manager.client, 'setPeers');
  home.services.pcs.store.patch(phone.deviceId, { status: 'revoked', revokedAt: 1 });
  home.services.devices.emit(phone.deviceId);
  expect(pins.mock.lastCall?.[0]).toHaveLength(1);
  await expect.poll(() => pins.mock.lastCall?.[0]).toEqual([]);
  expect(phones.prune).toHaveBeenCalled();
});

test('each tunnel goes to whoever serves what opened it', async () => {
  const server = await meetingServer();
  const [home, other] = [await pc(server), await pc(server)];
  home.start();
  const { client } = other.start();
  const accept = vi.spyOn(home.services.devices, 'accept').mockResolvedValue('');
  await vi.waitFor(() => expect(client.isOnline(home.fingerprint)).toBe(true));
  const open = async (first: object) => {
    const tunnel = await client.open(home.fingerprint);
    const answer = new Promise<string>((resolve) => tunnel.onMessage((frame) => resolve(String(Buffer.from(frame)))));
    tunnel.send(JSON.stringify(first));
    return { tunnel, answer };
  };
  const offer = await open({ t: 'rtc-pc', v: 2, op: 'offer' });
  expect(JSON.parse(await offer.answer)).toEqual({ t: 'rtc-pc', v: 1, op: 'no', why: 'version' });
  offer.tunnel.close();
  const stranger = await open({ t: 'hello', rows: [{ device: { kind: 'phone' } }] });
  await vi.waitFor(() => expect(phones.acceptUnknown).toHaveBeenCalledOnce());
  stranger.tunnel.close();
  expect(accept).not.toHaveBeenCalled();

  (await open({ t: 'hello' })).tunnel.close();
  await vi.waitFor(() => expect(accept).toHaveBeenCalledOnce());
  know(home, other, 'phone');
  await open({ t: 'hello' });
  await vi.waitFor(() => expect(phones.accept).toHaveBeenCalledOnce());
  expect(accept).toHaveBeenCalledOnce();
});

test('who only holds the company’s key is not told where this PC is in its own network', async () => {
  const server = await meetingServer();
  const [home, other] = [await pc(server), await pc(server)];
  home.start();
  const { client } = other.start();
  await vi.waitFor(() => expect(client.isOnline(home.fingerprint)).toBe(true));
  const tunnel = await client.open(home.fingerprint);
  const answer = new Promise<string>((resolve) => tunnel.onMessage((frame) => resolve(String(Buffer.from(frame)))));
  tunnel.send(JSON.stringify({ t: 'rtc-pc', v: 1, op: 'offer', sdp: 'v=0' }));
  expect(JSON.parse(await answer)).toEqual({ t: 'rtc-pc', v: 1, op: 'no', why: 'off' });
});

function bound(manager: RelayManager): Pick<RelayManager, 'find' | 'post'> {
  return { find: (...args) => manager.find(...args), post: (...args) => manager.post(...args) };
}
