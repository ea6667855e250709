import { sign } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join as joinPath } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { systemClock } from '../../common/time/clock.ts';
import { PlayedMeetingServer } from '../../fakes/meeting-server/played-meeting-server.ts';
import { fromBase64Url, sha256Hex } from '../../machine/encodings.ts';
import { dialLink } from '../../runtime/devices/link/open-link.ts';
import { RelayClient } from '../../runtime/devices/relay/relay-client.ts';
import { memoryLog } from '../support/memory-log.ts';
import { company, join } from './danas-company.ts';
import type { ScriptedLink } from './scripted-device.ts';

type Json = Record<string, unknown>;

/** Dana's company, with a PC of Ann, a member, and one of Bob, a CEO. */
async function team() {
  const { home, pc, phone, url } = await company();
  const [ann, bob] = [pc(), pc()];
  const { grant } = await join(home, ann, { name: 'Ann' });
  await join(home, bob, { name: 'Bob', role: 'ceo' });
  const { user } = (grant as { me: Json }).me;
  return { home, url, phone, ann, bob, annsUser: user };
}

async function next(link: ScriptedLink, isMeant: (message: Json) => boolean): Promise<Json> {
  for (;;) {
    const message = await link.receive();
    if (isMeant(message)) return message;
  }
}

test('a phone that was accepted or vouched for works as its person, and loses that with its place', async () => {
  const { home, phone, ann, annsUser } = await team();
  const [danas, anns] = [phone(), phone()];
  const joined = await join(home, danas, 1);
  expect(joined).toMatchObject({ status: 'accepted', grant: { phone: { deviceId: danas.id } } });
  const annsRows = { rows: [ann.vouchFor(anns, annsUser)] };
  const [danasLink, annsLink] = [await danas.dial(), await anns.dial(annsRows)];
  expect(await danasLink.call('session.info')).toMatchObject({ kind: 'device', secure: true });
  expect(await annsLink.call('session.info')).toMatchObject({
    kind: 'person',
    person: { name: 'Ann', role: 'member' },
  });
  expect(await annsLink.call('devices.revoke', { id: danas.id })).toBe('This device is not allowed to do that.');

  danasLink.send('{"t":"enrol"}');
  expect(await next(danasLink, ({ t }) => t === 'enrolled')).toMatchObject({
    t: 'enrolled',
    company: { name: 'Acme' },
    me: { user: 1 },
  });
  await danasLink.call('events.subscribe', { topics: ['org'] });
  await home.call('agents.create', { name: 'Mara' });
  const news = await next(danasLink, ({ event }) => event === 'agent.upserted');
  expect(news.data).toMatchObject({ name: 'Mara' });
  const status = () => readFileSync(joinPath(home.data, 'STATUS.md'), 'utf8');
  await expect.poll(status, { timeout: 5000 }).toMatch(/ok – Devices: \d+ Scripted phone \(phone\): linked$/m);
  expect(status()).toMatch(/^waits – Devices: \d+ Scripted: waiting since .* – work for it waits/m);

  await home.call('devices.revoke', { id: danas.id });
  await expect(next(danasLink, () => false)).rejects.toThrow('closed 1000');
  const { id } = (await home.call('people.list')).find(({ name }) => name === 'Ann') ?? {};
  await home.call('people.revoke', { id });
  await expect(next(annsLink, () => false)).rejects.toThrow('closed 1000');
  for (const again of [() => danas.dial(), () => anns.dial(annsRows)])
    await expect(again().then((link) => link.call('session.info'))).rejects.toThrow('closed 4003');
  expect(home.problems()).toEqual([]);
});

test('the owner hears whom a stolen phone had let speak here, once it is removed', async () => {
  const { home, phone } = await company();
  const stolen = phone();
  await join(home, stolen, 1);
  const { id: conversationId } = await home.call('chats.create', { title: 'Office', agentIds: [] });
  const link = await stolen.dial();
  await link.call('chats.connectExternal', { conversationId, name: 'Helper' });
  const page = await home.connect();
  await page.subscribe('system');
  await home.call('devices.revoke', { id: stolen.id });
  const body = expect.stringContaining('It let in Helper in "');
  await expect.poll(() => page.heard('notify')).toContainEqual(expect.objectContaining({ body }));
});

test('a phone loses the rights that its person loses', async () => {
  const { home, phone } = await company();
  await join(home, phone(), { name: 'Bob', role: 'ceo' });
  const { id } = (await home.call('people.list')).find(({ name }) => name === 'Bob') ?? {};
  const bobs = phone();
  const { user } = (await home.call('devices.list')).find(({ kind }) => kind === 'phone') ?? {};
  await join(home, bobs, user ?? 0);
  const link = await bobs.dial();
  expect(await link.call('session.info')).toMatchObject({ kind: 'person', person: { name: 'Bob', role: 'ceo' } });
  await home.call('people.save', { id, role: 'member' });
  await expect(next(link, () => false)).rejects.toThrow('closed 1000');
  expect(await (await bobs.dial()).call('session.info')).toMatchObject({ person: { name: 'Bob', role: 'member' } });
  await home.call('people.removeDevice', { id, deviceId: bobs.id });
  const again = await join(home, bobs, { name: 'Bob' });
  expect(again).toMatchObject({ status: 'declined', reason: expect.stringContaining('was removed') });
});

test('an old phone app hears only that it has to be updated', async () => {
  const { home, phone, bob } = await team();
  const old = phone();
  const link = await old.dial({ rows: [bob.vouchFor(old, 1)], p: 1 });
  expect(await link.receive()).toEqual({ t: 'floor', need: 3, app: expect.any(String) });
  const request = Buffer.from('GET /index.html HTTP/1.1\r\n\r\n').toString('base64');
  for (const message of [
    { id: 1, method: 'session.info' },
    { t: 'enrol' },
    { t: 'o', s: 0 },
    { t: 'd', s: 0, b: request },
  ])
    link.send(JSON.stringify(message));
  expect(await link.receive()).toMatchObject({ t: 'a', s: 0 });
  const answer = Buffer.from(String((await link.receive()).b), 'base64').toString();
  expect(answer).toMatch(/^HTTP\/1.1 426 .*This Tamsel app is older than your PC/s);
  expect(await link.receive()).toEqual({ t: 'e', s: 0 });
  expect((await home.call('devices.list')).find(({ id }) => id === old.id)).not.toMatchObject({ status: 'online' });
});

test('a hostile phone gets no further than its person, and keeps nobody else out', async () => {
  const { home, phone, ann, bob, annsUser } = await team();
  const anns = phone();
  const rows = [ann.vouchFor(anns, annsUser)];
  const posing = Object.assign(phone(), { keys: bob.keys, pub: bob.pub });
  for (const [device, hello] of [
    [phone(), {}],
    [phone(), { rows }],
    [posing, { id: bob.id }],
    [posing, { rows: [ann.vouchFor(posing, annsUser)] }],
    [anns, { rows: [ann.vouchFor(anns, 1)] }],
  ] as const)
    await expect(device.dial(hello).then((link) => link.call('session.info'))).rejects.toThrow('closed 4003');

  for (let count = 0; count < 33; count++) {
    const link = await anns.dial({ rows });
    await link.call('session.info');
    link.socket.pause();
    onTestFinished(() => link.socket.terminate());
  }
  expect(await (await bob.dial()).call('ping')).toMatchObject({ ok: true });

  const links: ScriptedLink[] = [];
  for (const other of Array.from({ length: 17 }, phone)) {
    const link = await other.dial({ rows: [ann.vouchFor(other, annsUser)] });
    await link.call('session.info');
    onTestFinished(() => link.socket.terminate());
    links.push(link);
  }
  await expect.poll(() => links.some(({ socket }) => socket.readyState === socket.CLOSED)).toBe(true);

  const link = await anns.dial();
  const deep = `{"id":1,"result":${'['.repeat(100_000)}${']'.repeat(100_000)}}`;
  for (const text of [
    'null',
    '[]',
    '7',
    '{"id":{}}',
    '{"id":1,"error":null}',
    '{"cancel":1}',
    '{"t":"sync.page"}',
    deep,
  ])
    link.send(text);
  for (let count = 0; count < 2000; count++) link.send('{"t":"enrol"}');
  link.send('{"id":2,"method":"session.info"}');
  let enrolled = 0;
  const isAnswer = ({ t, id, method }: Json) => (id === 2 && !method) || (t === 'enrolled' && ++enrolled < 0);
  expect(await next(link, isAnswer)).toMatchObject({ result: { kind: 'person' } });
  expect(enrolled).toBeLessThan(10);
  link.send('no JSON');
  await expect(next(link, () => false)).rejects.toThrow('closed 1000');
  expect(home.problems()).toEqual([]);
});

test('a phone that is away from home links through the meeting server, until it is removed', async () => {
  const server = await PlayedMeetingServer.start();
  onTestFinished(() => server.close());
  const { home, phone } = await company();
  await home.call('settings.update', { devices: { relay: server.url } });
  const away = phone();
  const { grant } = await join(home, away, 1);
  const pc = (grant as { devices: Json[] }).devices.find(({ kind }) => kind === 'pc');
  const homeKey = fromBase64Url(String(pc?.key));
  const identity = { publicKey: away.keys.raw, sign: (data: Uint8Array) => sign(null, data, away.keys.secret) };
  const client = new RelayClient({
    identity,
    log: memoryLog(),
    clock: systemClock,
    events: { changed() {}, presence() {}, incoming() {}, pair: async () => ({}) },
  });
  onTestFinished(() => client.stop());
  client.setPeers([{ fingerprint: sha256Hex(homeKey), publicKey: String(pc?.key) }], false);
  client.configure(server.url);
  await expect.poll(() => client.isOnline(sha256Hex(homeKey))).toBe(true);
  const dial = async () =>
    dialLink(await client.open(sha256Hex(homeKey)), { ...identity, deviceId: away.id }, { expect: () => 'home' });

  const channel = await dial();
  const closed = new Promise((resolve) => channel.onClose(resolve));
  // The PC asks something, too: its sync begins as soon as the phone is linked.
  const answer = new Promise((resolve) => channel.onMessage((said) => 'result' in Object(said) && resolve(said)));
  channel.send({ id: 1, method: 'session.info' });
  expect(await answer).toMatchObject({ id: 1, result: { kind: 'device', secure: true } });
  const traffic = { deviceId: away.id, via: 'relay', direct: 0, relay: expect.any(Number) };
  expect((await home.call('remote.relay')).phones).toMatchObject([traffic]);
  await home.call('devices.revoke', { id: away.id });
  await closed;
  await expect(dial()).rejects.toThrow();
  expect(home.problems()).toEqual([]);
});
