import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { secondMs } from '../../../common/time/durations.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { testDevice } from '../link/link.test-support.ts';
import { type DiscoveryHello, DiscoveryResponder, searchLan } from './lan-discovery.ts';
import { MovedPcs } from './moved-pcs.ts';

const port = 47_813;

const keys = new Map<string, Uint8Array>();

/** The same PC for the same id. */
function helloOf(deviceId: string) {
  const publicKey = keys.get(deviceId) ?? testDevice(deviceId).publicKey;
  keys.set(deviceId, publicKey);
  const pub = toBase64Url(publicKey);
  const addresses = ['http://127.9.9.1:9'];
  return { deviceId, name: 'PC', fingerprint: sha256Hex(publicKey), pub, addresses, cert: {}, users: [] };
}

async function socketAt(address: string, at = 0) {
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  onTestFinished(() => void socket.close());
  socket.bind(at, address);
  await once(socket, 'listening');
  return socket;
}

/** Answers each search from there as all of these. */
async function answering(address: string, ids: string[], afterMs = 0, addresses = ['http://127.9.9.1:9']) {
  const socket = await socketAt(address, port);
  const hellos = ids.map((id) => ({ ...helloOf(id), addresses }));
  socket.on('message', async (query, from) => {
    const { n } = JSON.parse(String(query));
    await sleep(afterMs);
    for (const hello of hellos)
      socket.send(JSON.stringify({ a: 'ot-hello', v: 1, n, ...hello }), from.port, from.address);
  });
}

test('a stranger who repeats a PC’s answer with a dead address does not hide where it is', async () => {
  await answering('127.47.0.6', ['dev_home000000']);
  await answering('127.47.0.7', ['dev_home000000'], 100, ['http://127.47.0.7:5001']);
  const [home] = await searchLan('dev_self000000', () => true, ['127.47.0.6', '127.47.0.7']);
  expect(home?.addresses).toEqual(['http://127.47.0.7:5001', 'http://127.9.9.1:9']);
});

test('a stranger who answers at once as a hundred PCs hides no other one', async () => {
  await answering(
    '127.47.0.1',
    Array.from({ length: 100 }, (_, n) => `dev_stranger${100 + n}`),
  );
  await answering('127.47.0.2', ['dev_home000000'], 100);
  const found = await searchLan('dev_self000000', () => true, ['127.47.0.1', '127.47.0.2'], 400);
  expect(found.map(({ deviceId }) => deviceId)).toContain('dev_home000000');
});

test('a stranger who makes up PCs at many addresses hides none that is meant', async () => {
  const strangers = Array.from({ length: 40 }, (_, n) => `127.47.1.${n + 1}`);
  for (const [n, address] of strangers.entries()) await answering(address, [`dev_stranger${100 + n}`], 100);
  await answering('127.47.0.8', ['dev_home000000']);
  const isHome = ({ deviceId }: DiscoveryHello) => deviceId === 'dev_home000000';
  expect(await searchLan('dev_self000000', isHome, ['127.47.0.8', ...strangers], 400)).toHaveLength(1);
});

test('who asks without end gets few answers, and costs little more', async () => {
  const responder = new DiscoveryResponder(['127.47.0.3']);
  onTestFinished(() => responder.close());
  const hello = vi.fn(() => helloOf('dev_home000000'));
  responder.answer(hello);
  const flooder = await socketAt('127.47.0.4');
  let answers = 0;
  flooder.on('message', () => answers++);
  for (let count = 0; count < 40; count++) {
    for (let n = 0; n < 10; n++) flooder.send('{"q":"ot-hello","v":1,"n":"a"}', port, '127.47.0.3');
    await sleep(2);
  }
  expect(await searchLan('dev_self000000', () => true, ['127.47.0.3'], 200)).toHaveLength(1);
  expect(answers).toBeLessThanOrEqual(60);
  expect(hello.mock.calls.length).toBeLessThan(5);
});

test('a stranger who answers as a PC that is away leaves the addresses that it has told', async () => {
  const { deviceId: id, fingerprint } = helloOf('dev_home000000');
  await answering('127.47.0.5', [id]);
  const services = await testServices();
  const addresses = ['https://home.example:5001'];
  services.pcs.store.upsert({
    id,
    fingerprint,
    addresses,
    name: 'Home',
    kind: 'pc',
    role: 'home',
    caps: {},
    status: 'offline',
    self: false,
    pairedAt: 1,
  });
  const moved = new MovedPcs(services, ['127.47.0.5']);
  await moved.look();
  expect(moved.addresses({ id })).toEqual(['http://127.9.9.1:9']);
  expect(services.pcs.store.get(id)).toMatchObject({ addresses });
});

test('PCs that stay away are looked for less and less often, until this one wakes or has moved', async () => {
  const services = await testServices();
  const socket = await socketAt('127.47.0.10', port);
  let searches = 0;
  socket.on('message', () => searches++);
  const moved = new MovedPcs(services, ['127.47.0.10']);
  for (const expected of [1, 2, 2]) {
    await moved.look();
    expect(searches).toBe(expected);
    services.clock.advance(10 * secondMs);
  }
  moved.begin();
  await moved.look();
  expect(searches).toBe(3);
});
