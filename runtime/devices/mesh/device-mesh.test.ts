import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { companyRoomId } from '../../../common/ids.ts';
import { isOwnDevice } from '../../../common/records/device.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { admitColleague } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import { CompanyIsland } from '../company/company-island.ts';
import { linkProtocol } from '../link/handshake.ts';
import { wirePair } from '../link/link.test-support.ts';
import { socketWire } from '../link/link-wire.ts';
import { dialLink } from '../link/open-link.ts';
import { peerAddresses, readDeviceInfo } from './device-info.ts';
import { know, type Pc, pc } from './mesh.test-support.ts';
import type { MeetingWays } from './mesh-hooks.ts';

test('two PCs keep one link, and each calls what it may', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop);
  const homeId = know(laptop, home, { joinedAs: 'employee' });
  home.services.devices.register('tools.call', () => 'ran at home');
  laptop.services.devices.register('tools.call', () => 'ran there');
  expect(home.services.devices.list().at(-1)).toMatchObject({ name: 'Laptop', status: 'connecting' });

  const answers = await Promise.all([
    home.services.devices.call(laptopId, 'tools.call', null),
    laptop.services.devices.call(homeId, 'tools.call', null).catch(String),
  ]);
  expect(answers).toEqual(['ran there', 'ran at home']);
  home.services.pcs.store.patch(laptopId, { personId: 'per_ann00000' });
  await expect(laptop.services.devices.call(homeId, 'tools.call', null)).rejects.toThrow("An employee's PC does not");
  expect(await home.services.devices.ping(laptopId)).toMatchObject({ ok: true });
  await vi.waitFor(() =>
    expect(home.services.devices.list().at(-1)).toMatchObject({
      status: 'online',
      caps: { version: '1.2.3' },
      link: { rttMs: expect.any(Number) },
    }),
  );

  home.services.devices.revoke(laptopId);
  await expect(laptop.services.devices.call(homeId, 'ping', null)).rejects.toThrow(/dropped|not reachable/);
  await expect(laptop.services.devices.call(homeId, 'ping', null)).rejects.toMatchObject({
    message: 'Home is not reachable (last seen just now).',
    details: { refused: true },
  });
});

test('a PC of the company and a member’s each hear of the company room by their own name for it', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop, { personId: 'per_ann00000' });
  const homeId = know(laptop, home, { joinedAs: 'employee' });
  const [own, theirs] = [companyRoomId, 'ch_employers_company_room'];
  const about = (room: string) => ({ conversationId: room, reads: { [room]: 'msg_1' }, chats: ['1.1.5', room] });
  const heard: unknown[] = [];
  for (const [{ services }, room] of [
    [home, own],
    [laptop, theirs],
  ] as const)
    services.devices.register('people.reads', (told) => {
      heard.push(told);
      return about(room);
    });
  expect(await laptop.services.devices.call(homeId, 'people.reads', about(theirs))).toEqual(about(theirs));
  expect(await home.services.devices.call(laptopId, 'people.reads', about(own))).toEqual(about(own));
  expect(heard).toEqual([about(own), about(theirs)]);
});

test('whoever has left is out with their browser and phone, and only the phone comes back with them', async () => {
  const home = await pc('Home');
  const { people, devices, pcs, numbers } = home.services;
  const { personId, deviceId } = admitColleague(home.services, 'Ann');
  const pcId = know(home, await pc('Laptop'), { personId });
  pcs.store.upsert(testDevice('Phone', { kind: 'phone', user: numbers.userOf(personId)?.n }));
  pcs.emit('Phone');
  const listed = () => {
    const [self, ...others] = devices.list();
    return Object.fromEntries(
      others.map((device) => [
        device.id,
        isOwnDevice(device, self) ? 'own' : device.status === 'revoked' ? 'out' : 'in',
      ]),
    );
  };
  expect(listed()).toEqual({ [deviceId]: 'in', [pcId]: 'in', Phone: 'in' });
  people.revoke(personId);
  expect(listed()).toEqual({ [pcId]: 'in', Phone: 'out' });
  people.takeBack(personId);
  expect(listed()).toEqual({ [pcId]: 'in', Phone: 'in' });
});

test('a PC introduces itself as others read it, however long its name is', async () => {
  const { devices } = (await pc(` ${'a'.repeat(59)} workstation`)).services;
  const { role: _, ...info } = devices.selfInfo();
  expect(readDeviceInfo({ ...info, kind: 'pc' })).toEqual({ ...info, kind: 'pc' });
});

test('a PC was last seen when this one closed, however long they had been linked', async () => {
  const services = await testServices();
  const { devices, clock, pcs } = services;
  const [home, laptop] = [await pc('Home', services), await pc('Laptop')];
  const laptopId = know(home, laptop);
  know(laptop, home);
  await devices.connect(laptopId);
  clock.advance(3 * dayMs);
  devices.close();
  expect(pcs.store.get(laptopId)).toMatchObject({ lastSeenAt: clock.now() });
});

test('of a long list of addresses, only the first are looked at', () => {
  const [good, bad] = ['http://127.0.0.1:1', 'none'];
  expect(peerAddresses([bad, good])).toEqual([good]);
  expect(peerAddresses([...Array(100_000).fill(bad), good])).toEqual([]);
});

test('a right that ends while the link is up ends the link at the next call, and the link comes back with it', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop, { pairedAt: 1 });
  const homeId = know(laptop, home, { pairedAt: 1 });
  const { devices, pcs } = home.services;
  const call = () => laptop.services.devices.call(homeId, 'ping', null);
  let isRemoved = false;
  devices.hooks.company = { ids: () => ({}), rows: () => [], admit: async () => false, isRemoved: () => isRemoved };
  await call();

  isRemoved = true;
  await expect(call()).rejects.toThrow();
  await vi.waitFor(() => expect(laptop.services.devices.isOnline(homeId)).toBe(false));
  expect(devices.list().at(-1)).toMatchObject({ status: 'offline' });
  expect(pcs.store.get(laptopId)).toMatchObject({ status: 'offline' });
  await expect(call()).rejects.toMatchObject({ details: { refused: true } });

  isRemoved = false;
  devices.followRights();
  await vi.waitFor(() => expect(laptop.services.devices.isOnline(homeId)).toBe(true));
});

test('the PC of somebody who was removed is let in neither before the device network starts nor while it stops', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const { people } = home.services;
  people.ensureOwner();
  const { id: personId } = people.save({ name: 'Ann' });
  know(home, laptop, { personId });
  const homeId = know(laptop, home);
  const island = new CompanyIsland(home.services, async () => {});
  people.revoke(personId);
  const refused = { details: { refused: true } };
  await expect(laptop.services.devices.call(homeId, 'ping', null)).rejects.toMatchObject(refused);
  await island.start();
  island.stop();
  await expect(laptop.services.devices.call(homeId, 'ping', null)).rejects.toMatchObject(refused);
});

test('what a PC has running here ends when it loses the right to run it', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop);
  const homeId = know(laptop, home);
  const { devices, pcs } = home.services;
  devices.followRights();
  const run = vi.fn((_: unknown, __: string, signal: AbortSignal) => once(signal, 'abort').then(() => 'ended'));
  devices.register('tools.call', run);
  const call = laptop.services.devices.call(homeId, 'tools.call', null);
  await vi.waitFor(() => expect(run).toHaveBeenCalled());

  pcs.store.patch(laptopId, { personId: 'per_ann00000' });
  devices.followRights();
  expect(await call).toBe('ended');
  expect(laptop.services.devices.isOnline(homeId)).toBe(true);
});

test('a PC that listens nowhere links again by itself', async () => {
  const both = [await pc('One'), await pc('Other')];
  // Otherwise the one of the smaller id sees to the link.
  const idOf = ({ services }: Pc) => services.identity.deviceId;
  const [home, laptop] = both.sort((a, b) => (idOf(a) < idOf(b) ? -1 : 1)) as [Pc, Pc];
  know(home, laptop, { pairedAt: 1, addresses: [] });
  const homeId = know(laptop, home, { pairedAt: 1 });
  await laptop.services.devices.call(homeId, 'ping', null);

  let isRemoved = true;
  const company = { ids: () => ({}), rows: () => [], admit: async () => false, isRemoved: () => isRemoved };
  home.services.devices.hooks.company = company;
  home.services.devices.followRights();
  isRemoved = false;
  const isOnline = () => laptop.services.devices.isOnline(homeId);
  await vi.waitFor(() => expect(isOnline()).toBe(false));
  await vi.waitFor(() => expect(isOnline()).toBe(true), { timeout: 5000 });
});

test('PCs that are due together are dialled each in a round of its own', async () => {
  const { services } = await pc('Home');
  const ids = ['dev_a', 'dev_b', 'dev_c'];
  for (const id of ids) addLinkedPc(services.db, id, { publicKey: id, status: 'offline' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  for (const id of ids) services.devices.linked(id, 'inviter');
  const dialled: string[] = [];
  services.bus.on('device.upserted', ({ id }) => dialled.push(id));
  vi.advanceTimersByTime(1500);
  expect(dialled).toEqual([]);
  await nextRound();
  expect(new Set(dialled)).toEqual(new Set(ids));
});

test('a PC that was linked when the runtime ended is offline until it links again', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop, { status: 'online', addresses: [] });
  home.services.devices.start();
  expect(home.services.pcs.store.get(laptopId)).toMatchObject({ status: 'offline' });
});

test('an address that leads nowhere does not hold up the way around it', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop, { addresses: ['http://192.0.2.1:9'] });
  know(laptop, home);
  home.services.devices.hooks.meeting = tunnelTo(laptop);
  const start = Date.now();
  await home.services.devices.call(laptopId, 'ping', null);
  expect(Date.now() - start).toBeLessThan(8000);
});

test('a PC that somebody on the way made out to be older is linked again', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const laptopId = know(home, laptop, { addresses: [] });
  const homeId = know(laptop, home, { addresses: [] });
  let isForged = true;
  home.services.devices.hooks.meeting = tunnelTo(laptop, (frame) => {
    const sent = isForged ? frame.replace(`"p":${linkProtocol}`, '"p":1') : frame;
    isForged = false;
    return sent;
  });
  await home.services.devices.connect(laptopId);
  await vi.waitFor(() => expect(laptop.services.devices.isOnline(homeId)).toBe(true), { timeout: 10_000 });
  expect(laptop.dials()).toBe(2);
});

test('a PC that floods this one is named to the owner once, and has no more room on its next link', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const { identity } = laptop.services;
  know(home, laptop);
  const hanging = vi.fn(() => new Promise(() => {}));
  home.services.devices.register('tools.call', hanging);
  const notify = vi.spyOn(home.services.notifications, 'notify').mockReturnValue();
  for (let link = 0; link < 2; link++) {
    const [from, to] = wirePair();
    to.pause = undefined;
    const accepted = home.services.devices.accept(to);
    const { deviceId, publicKey } = identity;
    const signer = { deviceId, publicKey, sign: (data: Uint8Array) => identity.sign(data) };
    const channel = await dialLink(from, signer, { expect: () => 'home' });
    await accepted;
    for (let id = 0; id < 200 && !channel.closed; id++) {
      channel.send({ id, method: 'tools.call', params: 'x'.repeat(mebibyte) });
      await setImmediate();
    }
    expect(to.closedWith).toEqual([4429, 'too much at once']);
  }
  expect(hanging.mock.calls.length).toBeLessThan(7);
  expect(notify.mock.calls).toEqual([
    [
      'this PC',
      expect.objectContaining({ title: 'Laptop sends more than this PC can take in', route: '#/settings/devices' }),
    ],
  ]);
});

/** A meeting server that may change the texts on their way. */
function tunnelTo({ address }: Pc, change = (frame: string) => frame): MeetingWays {
  return {
    state: () => ({ status: 'connected' }),
    addresses: () => [],
    direct: () => undefined,
    async tunnel() {
      const socket = new WebSocket(address);
      await once(socket, 'open');
      const wire = socketWire(socket);
      return { ...wire, send: (frame, left) => wire.send(typeof frame === 'string' ? change(frame) : frame, left) };
    },
  };
}
