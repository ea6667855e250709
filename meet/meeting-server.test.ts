import { on, once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { mebibyte } from '../common/sizes.ts';
import { companyIdOf } from '../runtime/devices/company/company-id-code.ts';
import { meetingServer, relayDevice, ScriptedPeer } from '../runtime/devices/relay/relay.test-support.ts';
import { Guest } from './guest.ts';
import { MeetingServer } from './meeting-server.ts';

async function running(maxWaiting?: number) {
  const server = new MeetingServer(maxWaiting);
  await server.listen(0, '127.0.0.1');
  onTestFinished(() => server.close());
  return `ws://127.0.0.1:${server.port}`;
}

/** Connected, with the proof ready that lets it in. */
async function newcomer(
  url: string,
  { peer = new ScriptedPeer(), company = new ScriptedPeer(), more = {}, from = '203.0.113.5' },
) {
  const socket = new WebSocket(url, { headers: { 'x-forwarded-for': from } });
  const [data] = await once(socket, 'message');
  const { n } = JSON.parse(String(data));
  const { online: _, fp: __, ...vouched } = peer.presence(more);
  const cert = company.certify(peer.publicKey);
  const hello = { ...vouched, t: 'hello', v: 2, sig: peer.sign(`ot-relay-v1|hello|${n}`), cert, findable: true };
  return { socket, enter: () => socket.send(JSON.stringify(hello)) };
}

async function heard(socket: WebSocket, ...kinds: string[]) {
  for await (const [data, isBinary] of on(socket, 'message')) {
    const message = isBinary ? {} : JSON.parse(String(data));
    if (kinds.includes(message.t)) return message;
  }
}

function open(socket: WebSocket, to: ScriptedPeer) {
  socket.send(JSON.stringify({ t: 'open', to: to.fingerprint, ref: 1 }));
  return heard(socket, 'opened', 'error');
}

function frame(tid: number, size: number): Buffer {
  const bytes = Buffer.alloc(size);
  bytes.writeUInt32BE(tid);
  return bytes;
}

/** Two devices that know each other, and say what a test has them say. */
async function pair(url: string) {
  const peers = [new ScriptedPeer(), new ScriptedPeer()] as const;
  const come = async (peer: ScriptedPeer, other: ScriptedPeer) => {
    const { socket, enter } = await newcomer(url, { peer, more: { peers: [other.fingerprint] } });
    enter();
    await heard(socket, 'ready');
    return socket;
  };
  return { peers, sockets: [await come(peers[0], peers[1]), await come(peers[1], peers[0])] as const };
}

test('a stranger who tries out codes is soon refused, and so is the next one from there', async () => {
  const url = await running();
  const device = async () => {
    const { client } = relayDevice();
    client.configure(url);
    await expect.poll(() => client.state().status).toBe('connected');
    return client;
  };
  const [guesser, next] = [await device(), await device()];
  for (let code = 0; code < 60; code++) expect(await guesser.find(String(code))).toEqual([]);
  await expect(guesser.find('60')).rejects.toThrow('busy');
  await expect(next.find('61')).rejects.toThrow('busy');
});

function usedMemory(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed;
}

test('thousands of guests who each name thousands of others leave the server its memory', () => {
  const name = (n: number) => n.toString(16).padStart(64, '0');
  const { pub, box, boxSig } = new ScriptedPeer().presence() as Record<string, unknown>;
  const message = (from: number) => {
    const peers = Array.from({ length: 500 }, (_, n) => name(from * 1000 + n));
    const removed = Array.from({ length: 11_000 }, (_, n) => `${n}`);
    const cert = { company: 'x'.repeat(30_000) };
    return JSON.stringify({ v: 2, pub, box, boxSig, sig: boxSig, peers, removed, cert });
  };
  const before = usedMemory();
  const guests = Array.from({ length: 100 }, () => new Guest({} as WebSocket, '203.0.113.5'));
  // None has had its turn to prove itself.
  const greeted = guests.map((guest, from) => [1, 2].map(() => guest.greet(JSON.parse(message(from)))));
  expect((usedMemory() - before) / guests.length).toBeLessThan(50_000);
  expect(new Set(greeted.flat())).toEqual(new Set([true, false]));
});

test('whoever has a company’s key and comes as a crowd of its devices keeps none of its own away', async () => {
  const [server, company] = [await meetingServer(), new ScriptedPeer()];
  const crowd = await Promise.all(Array.from({ length: 300 }, () => newcomer(server.url, { company })));
  for (const { enter } of crowd) enter();
  await expect.poll(() => server.present.length).toBe(crowd.length);
  const [home, laptop] = [relayDevice(), relayDevice()];
  for (const [device, other] of [
    [home, laptop],
    [laptop, home],
  ] as const) {
    device.client.setPeers([other], true, 1, { cert: company.certify(device.publicKey), users: [1], removed: [] });
    device.client.configure(server.url);
  }
  // All of the crowd's devices are told of one another in this very process.
  await expect
    .poll(() => home.client.isOnline(laptop.fingerprint) && laptop.client.isOnline(home.fingerprint), {
      timeout: 30_000,
    })
    .toBe(true);
  const found = await laptop.client.find(companyIdOf(company.publicKey));
  expect(found.map(({ fingerprint }) => fingerprint)).toEqual(
    expect.arrayContaining([home.fingerprint, laptop.fingerprint]),
  );
  expect(home.client.state().status).toBe('connected');
}, 60_000);

test('what strangers ask of a device on a slow line does not end its connection', async () => {
  const server = await meetingServer();
  const [slow, stranger, next] = [new ScriptedPeer(), new ScriptedPeer(), new ScriptedPeer()];
  const come = async (peer: ScriptedPeer) => {
    const { socket, enter } = await newcomer(server.url, { peer });
    enter();
    await expect.poll(() => server.present).toContain(peer.fingerprint);
    return socket;
  };
  (await come(slow)).pause();
  const socket = await come(stranger);
  const isHeard = new Promise<void>((resolve) =>
    socket.on('message', (data) => JSON.parse(String(data)).t === 'found' && resolve()),
  );
  const request = { t: 'pair', to: slow.fingerprint, e: stranger.publicKey };
  for (let ref = 0; ref < 1000; ref++) socket.send(JSON.stringify({ ...request, c: 'x'.repeat(21_000), ref }));
  socket.send(JSON.stringify({ t: 'find', id: '123456782', ref: 1000 }));
  await isHeard;
  await come(next);
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(server.present).toContain(slow.fingerprint);
});

test('strangers with a company’s key who call a device keep it neither from speaking nor from those it has named', async () => {
  const url = await running();
  const company = new ScriptedPeer();
  const [home, laptop, caller, helper] = [
    new ScriptedPeer(),
    new ScriptedPeer(),
    new ScriptedPeer(),
    new ScriptedPeer(),
  ];
  const come = async (peer = new ScriptedPeer()) => {
    const { socket, enter } = await newcomer(url, { peer, company });
    enter();
    await heard(socket, 'ready');
    return socket;
  };
  const [homes, laptops, callers, helpers] = [
    await come(home),
    await come(laptop),
    await come(caller),
    await come(helper),
  ];
  homes.send(JSON.stringify({ t: 'update', peers: [laptop.fingerprint], cert: company.certify(home.publicKey) }));

  const [{ tid: toCaller }, { tid: toHome }] = [await open(helpers, caller), await open(callers, home)];
  for (let count = 1; count < 64; count++) await open(helpers, home);
  expect(await open(await come(), home)).toMatchObject({ code: 'busy' });
  expect(await open(laptops, home)).toMatchObject({ t: 'opened' });

  callers.pause();
  for (let count = 0; count < 400; count++) helpers.send(frame(toCaller, 60_000));
  await new Promise((resolve) => setTimeout(resolve, 500));
  homes.send(frame(toHome, 300));
  homes.send(JSON.stringify({ t: 'find', id: '123456782', ref: 2 }));
  expect(await heard(homes, 'found')).toMatchObject({ ref: 2 });
});

test('whoever stops reading keeps only their own tunnel waiting, and gets all of it once they read on', async () => {
  const [server, home, phone] = [await meetingServer(), relayDevice(), new ScriptedPeer()];
  home.client.setPeers([phone], true);
  home.client.configure(server.url);
  await expect.poll(() => home.client.state().status).toBe('connected');
  const { socket, enter } = await newcomer(server.url, { peer: phone, more: { peers: [home.fingerprint] } });
  enter();
  await expect.poll(() => home.client.isOnline(phone.fingerprint)).toBe(true);
  const tunnel = await home.client.open(phone.fingerprint);
  let bytes = 0;
  socket.on('message', (data: Buffer, isBinary) => (bytes += isBinary ? data.length - 5 : 0));
  socket.pause();
  const send = (times: number) => times > 0 && tunnel.send(Buffer.alloc(mebibyte), () => send(times - 1));
  send(32);
  await sleep(500);
  expect(await home.client.find('123456782')).toEqual([]);
  expect(bytes).toBe(0);
  socket.resume();
  await expect.poll(() => bytes, { timeout: 10_000 }).toBe(32 * mebibyte);
});

test.each([
  ['reads on what waits for it', 1000, true],
  ['has nothing to read', 0, false],
])('a device that says nothing and %s is taken to be there: %s', (_, bufferedAmount, isThere) => {
  const socket = { bufferedAmount, send: (_data: string, sent: () => void) => sent() } as unknown as WebSocket;
  const guest = new Guest(socket, '203.0.113.5');
  guest.heardAt = 0;
  guest.send('beat');
  expect(guest.heardAt > 0).toBe(isThere);
});

test.each([
  ['the tunnel of', undefined, 'busy'],
  ['the connection of', 2 * mebibyte, 'gone'],
])('an older device waits for one that reads nothing until %s that one ends', async (_, maxWaiting, code) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { peers, sockets } = await pair(await running(maxWaiting));
  const [home, phone] = sockets;
  const { tid } = await open(home, peers[1]);
  phone.pause();
  const ended = vi.fn();
  void heard(home, 'closed').then((message) => ended(message.code));
  for (let count = 0; count < 400; count++) home.send(frame(tid, 60_000));
  home.send(JSON.stringify({ t: 'find', id: '123456782', ref: 2 }));
  const found = heard(home, 'found');
  await expect.poll(() => vi.advanceTimersByTime(maxWaiting ? 0 : 5000) && ended.mock.calls).toEqual([[code]]);
  expect(await found).toMatchObject({ ref: 2 });
});

test('a device that has come again opens nothing more on its old connection', async () => {
  const url = await running();
  const { peers, sockets } = await pair(url);
  sockets[0].pause();
  const { socket, enter } = await newcomer(url, { peer: peers[0], more: { peers: [peers[1].fingerprint] } });
  enter();
  await heard(socket, 'ready');
  sockets[0].send(JSON.stringify({ t: 'open', to: peers[1].fingerprint }));
  await sleep(100);
  expect(await open(socket, peers[1])).toMatchObject({ tid: 1 });
});

test('whoever opens one tunnel after another to a device is soon refused', async () => {
  const { peers, sockets } = await pair(await running());
  const answers: string[] = [];
  for (let count = 0; count < 130; count++) {
    const { t, tid } = await open(sockets[0], peers[1]);
    answers.push(t);
    sockets[0].send(JSON.stringify({ t: 'close', tid }));
  }
  expect(answers.lastIndexOf('opened')).toBe(119);
});

test('hundreds of devices of one company that come at once keep nobody else waiting', async () => {
  const [server, seeker, company] = [await meetingServer(), relayDevice(), new ScriptedPeer()];
  seeker.client.configure(server.url);
  await expect.poll(() => seeker.client.state().status).toBe('connected');
  const crowd = await Promise.all(Array.from({ length: 300 }, () => newcomer(server.url, { company })));
  let told = 0;
  server.tamper = (message) => {
    told++;
    return [message];
  };
  for (const { enter } of crowd) enter();
  await expect.poll(() => server.present.length, { interval: 5 }).toBe(crowd.length + 1);
  await seeker.client.find('123456782');
  const before = told;
  await expect.poll(() => told, { timeout: 30_000 }).toBeGreaterThan(before + 10 * crowd.length);
});

test('a crowd from many networks that changes at once lets others have their turn', async () => {
  const url = await running();
  const enter = async (from: string) => {
    const { socket, enter } = await newcomer(url, { from });
    enter();
    await heard(socket, 'ready');
    return socket;
  };
  const crowd = await Promise.all(Array.from({ length: 40 }, (_, n) => enter(`10.0.0.${n}`)));
  let [inRound, most] = [0, 0];
  const takeLong = () => {
    most = Math.max(most, ++inRound);
    for (const end = performance.now() + 10; performance.now() < end; );
  };
  const rounds = setInterval(() => (inRound = 0), 0);
  onTestFinished(() => clearInterval(rounds));
  const slow = [
    vi.spyOn(Guest.prototype, 'maySee').mockImplementation(() => Boolean(takeLong())),
    vi.spyOn(Guest.prototype, 'foundBy').mockImplementation(() => void takeLong()),
  ];
  onTestFinished(() => slow.forEach((each) => void each.mockRestore()));
  for (const socket of crowd) socket.send('{"t":"update"}');
  const seeker = await enter('198.51.100.7');
  seeker.send('{"t":"find","id":"123456782","ref":1}');
  await heard(seeker, 'found');
  expect(most).toBeLessThan(10);
});

test('strangers with many addresses ask a device only so often', async () => {
  const url = await running();
  const device = new ScriptedPeer();
  const { socket, enter } = await newcomer(url, { peer: device });
  enter();
  await heard(socket, 'ready');
  for (let network = 0; network < 5; network++) {
    const stranger = await newcomer(url, { from: `2001:db8:1:${network}::1` });
    stranger.enter();
    await heard(stranger.socket, 'ready');
    for (let ref = 0; ref < 60; ref++)
      stranger.socket.send(JSON.stringify({ t: 'pair', to: device.fingerprint, ref, e: 'e', c: 'c' }));
    stranger.socket.send(JSON.stringify({ t: 'pair', to: 'nobody', ref: 60 }));
    expect(await heard(stranger.socket, 'pairReply')).toMatchObject({ ref: network < 4 ? 60 : 0 });
  }
});

test('no device hands on more than keys and signatures', async () => {
  const server = await meetingServer();
  const [peer, long] = [new ScriptedPeer(), 'x'.repeat(30_000)];
  const junk = '!'.repeat(30_000);
  for (const more of [
    { box: long, boxSig: peer.sign(`ot-relay-v1|box|${long}`) },
    { boxSig: `${peer.presence().boxSig}${junk}` },
  ]) {
    const { socket, enter } = await newcomer(server.url, { peer, more });
    enter();
    expect(await once(socket, 'close')).toEqual([4000, Buffer.from('not proved')]);
  }
});

test('a company that lists nonsense for its people keeps nobody from finding others', async () => {
  const url = await running();
  const [liar, seeker] = [relayDevice(), relayDevice()];
  const users = [{ valueOf: 1, toString: 1 } as never];
  liar.client.setPeers([], true, 1, { cert: new ScriptedPeer().certify(liar.publicKey), users, removed: [] });
  for (const { client } of [liar, seeker]) {
    client.configure(url);
    await expect.poll(() => client.state().status).toBe('connected');
  }
  expect(await seeker.client.find('123456782')).toEqual([]);
});

test('who says nothing does not keep a place', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const socket = new WebSocket(await running());
  await once(socket, 'message');
  const closed = once(socket, 'close');
  vi.advanceTimersByTime(10_000);
  await closed;
});

test('a port that is taken is told, and ends nothing', async () => {
  const port = Number(new URL(await running()).port);
  await expect(new MeetingServer().listen(port, '127.0.0.1')).rejects.toThrow('EADDRINUSE');
});
