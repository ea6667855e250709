import { expect, test } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { codeOfKey, codeOfUser, type Fields } from '../../../meet/proofs.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { acceptLink, dialLink } from '../link/open-link.ts';
import { meetingServer, met, relayDevice, ScriptedPeer } from './relay.test-support.ts';

test('two devices meet, and link through a tunnel that the server cannot read', async () => {
  const { server, a, b } = await met();
  const carried: Buffer[] = [];
  server.tamper = (message) => {
    carried.push(Buffer.isBuffer(message) ? message : Buffer.from(JSON.stringify(message)));
    return [message];
  };
  const tunnel = await a.client.open(b.fingerprint);
  await expect.poll(() => b.tunnels).toHaveLength(1);
  const [dialled, accepted] = await Promise.all([
    dialLink(tunnel, a.signer, { expect: () => 'dev_b' }),
    acceptLink(b.tunnels[0]!, b.signer, { trust: () => ({ deviceId: 'dev_a' }) }),
  ]);
  const heard: unknown[] = [];
  dialled.onMessage((message) => heard.push(message));
  accepted.onMessage((message) => accepted.send(message));
  const large = 'the secret'.repeat(100_000);
  for (const message of ['first', large, 'last']) dialled.send(message);
  await expect.poll(() => heard.length).toBe(3);
  expect(heard.map(String)).toEqual(['first', large, 'last']);
  expect(Buffer.concat(carried).includes('the secret')).toBe(false);
  expect(a.client.state().tunnels).toEqual([b.fingerprint]);

  accepted.close();
  await expect.poll(() => dialled.closed && a.client.state().tunnels.length === 0).toBe(true);
});

test('much at once goes through a tunnel, whose connection holds little of it at a time', async () => {
  const { a, b } = await met();
  const tunnel = await a.client.open(b.fingerprint);
  await expect.poll(() => b.tunnels).toHaveLength(1);
  const [dialled, accepted] = await Promise.all([
    dialLink(tunnel, a.signer, { expect: () => 'dev_b' }),
    acceptLink(b.tunnels[0]!, b.signer, { trust: () => ({ deviceId: 'dev_a' }) }),
  ]);
  const heard: number[] = [];
  accepted.onMessage((_, { length }) => heard.push(length));
  for (let sent = 0; sent < 64; sent++) dialled.send('x'.repeat(mebibyte - 2));
  await expect.poll(() => heard.length).toBe(64);
  expect([dialled.hasRoom, dialled.closed]).toEqual([true, false]);
});

test('a sealed request is answered, and a device is found by its codes', async () => {
  const [server, company] = [await meetingServer(), new ScriptedPeer()];
  const [a, b] = [relayDevice(), relayDevice()];
  const cert = company.certify(b.publicKey);
  b.client.setPeers([], true, 47_811, { cert, users: [7], removed: [] });
  for (const { client } of [a, b]) client.configure(server.url);
  await expect.poll(() => server.present).toHaveLength(2);
  await expect.poll(() => a.client.state().status).toBe('connected');

  const byUser = await a.client.find(codeOfUser(company.publicKey, 7));
  const found = { fingerprint: b.fingerprint, publicKey: b.publicKey, box: server.boxOf(b.fingerprint), cert };
  expect(byUser).toEqual([{ ...found, as: 7 }]);
  expect(await a.client.find(codeOfKey(company.publicKey))).toEqual([found]);
  expect(await a.client.find('123456782')).toEqual([]);

  const options = { timeoutMs: 5000 };
  const ask = (request: unknown, box = found.box) => a.client.request(b.fingerprint, box, request, options);
  expect(await ask({ op: 'x' })).toEqual({ echo: { op: 'x' } });
  expect(b.events.pair).toHaveBeenCalledWith(a.fingerprint, { op: 'x' }, expect.stringMatching(/^[0-9a-f]{16}$/));
  await expect(ask('x', server.boxOf(a.fingerprint))).rejects.toThrow('could not deliver the request (stale)');
  b.events.pair.mockRejectedValueOnce(new Error('no'));
  await expect(ask('x')).rejects.toThrow('(failed)');
  // The server drops who sends it too much at once, with all that goes through the connection.
  await expect(ask('x'.repeat(60_000))).rejects.toThrow('Too large');
  b.events.pair.mockResolvedValueOnce('x'.repeat(60_000));
  await expect(ask('x')).rejects.toThrow('(failed)');
  await expect(a.client.request('0'.repeat(64), found.box, 'x', options)).rejects.toThrow('(offline)');
  await expect(a.client.open(b.fingerprint)).rejects.toThrow('not online at the meeting server');
  expect(a.client.state().status).toBe('connected');
});

test('the daily limit ends a tunnel and shows until the day ends', async () => {
  const { server, a, b } = await met();
  const tunnel = await a.client.open(b.fingerprint);
  const ended = new Promise((resolve) => tunnel.onClose((_, reason) => resolve(reason)));
  server.dailyBytes = 1000;
  tunnel.send('x'.repeat(1000));
  expect(await ended).toEqual({ error: 'relay daily limit' });
  expect(a.client.state().held).toBe('quota');
  await expect(a.client.open(b.fingerprint)).rejects.toThrow('The meeting server refused this (quota).');
  a.clock.advance(24 * 60 * 60 * 1000);
  expect(a.client.state().held).toBeUndefined();

  const told: unknown[] = [];
  a.events.changed = () => void told.push(a.client.state().held);
  await expect(a.client.open(b.fingerprint)).rejects.toThrow('(quota)');
  expect(told).toEqual(['quota']);
});

test('a tunnel that the server cannot drain is closed, and nothing else', async () => {
  const { a, b } = await met();
  const tunnel = await a.client.open(b.fingerprint);
  for (let n = 0; n < 4; n++) tunnel.send(Buffer.alloc(8 * 1024 * 1024));
  expect(tunnel.closed).toBe(true);
  expect(a.log.problems()).toEqual(['relay send buffer full; tunnel closed']);
  expect(a.client.isOnline(b.fingerprint)).toBe(true);
});

test.each([1, 2])('version %i of the server hears of the company as it can', async (max) => {
  const server = await meetingServer({ max });
  const said: Fields[] = [];
  server.heard = (message) => said.push(message);
  const device = relayDevice();
  const company = { cert: new ScriptedPeer().certify(device.publicKey), users: [1], removed: [] };
  device.client.setPeers([], false, undefined, company);
  device.client.configure(server.url);
  await expect.poll(() => device.client.state().status).toBe('connected');
  device.client.setPeers([], true, undefined, company);
  device.client.setPeers([], true, undefined, { ...company, users: [1, 2] });
  const ofCompany = ({ cert, users }: Fields) => ({ cert, users });
  const [hello, ...updates] = max === 2 ? [{ v: 2, ...company }, {}, { users: [1, 2] }] : [{ v: 1 }, {}];
  await expect.poll(() => said.length).toBe(1 + updates.length);
  expect(said[0]).toMatchObject({ t: 'hello', ...hello });
  expect(said.slice(1)).toMatchObject(updates.map((update) => ({ t: 'update', findable: true, ...update })));
  if (max === 1) expect(said.map(ofCompany)).toEqual([{}, {}]);
});

test('a server that goes away ends all that went through it, and is found again', async () => {
  const { server, a, b } = await met();
  const tunnel = await a.client.open(b.fingerprint);
  const waiting = a.client.find('123456782');
  server.tamper = () => [];
  const ends = Promise.allSettled([waiting, new Promise((resolve) => tunnel.onClose(resolve))]);
  await server.close();
  expect(await ends).toMatchObject([{ reason: { message: 'The meeting server connection ended.' } }, {}]);
  expect(a.client.state()).toMatchObject({
    status: 'error',
    error: 'Connection to the meeting server lost',
    online: [],
  });
  expect(a.events.presence.mock.calls).toEqual([
    [b.fingerprint, true],
    [b.fingerprint, false],
  ]);

  await meetingServer({ port: server.port });
  for (const { client } of [a, b]) client.nudge();
  await expect.poll(() => a.client.isOnline(b.fingerprint)).toBe(true);
});

test.each([
  ['cannot be reached', undefined, 1000, /not reachable \(ECONNREFUSED\)/],
  ['refuses this PC', 4000, 1000, /refused this PC/],
  ['wants to be left alone', 4009, 16_000, /lost|not reachable/],
])('a server that %s is tried again later', async (_, code, usualMs, error) => {
  const server = await meetingServer();
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const { client } = relayDevice({ clock, timers: timers as Timers });
  server.turnsAway = code;
  if (!code) await server.close();
  client.configure(server.url);
  await expect.poll(() => client.state().status).toBe('error');
  expect(client.state().error).toMatch(error);
  const [retry] = timers.pending;
  expect(timers.pending.size).toBe(1);
  expect(retry!.leftMs / usualMs).toBeGreaterThanOrEqual(0.8);
  expect(retry!.leftMs / usualMs).toBeLessThanOrEqual(1.2);
});
