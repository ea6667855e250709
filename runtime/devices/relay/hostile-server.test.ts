import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import type { Fields } from '../../../meet/proofs.ts';
import { OwnBox } from './own-box.ts';
import { meetingServer, relayDevice, ScriptedPeer, SealedTo } from './relay.test-support.ts';

type Parts = Parameters<typeof relayDevice>[0];

/** A device at a server that says whatever a test has it say. */
async function atServer(parts?: Parts) {
  const [server, peer, device] = [await meetingServer(), new ScriptedPeer(), relayDevice(parts)];
  const answers: Fields[] = [];
  server.heard = (message) => answers.push(message);
  device.client.setPeers([peer], true);
  device.client.configure(server.url);
  await expect.poll(() => device.client.state().status).toBe('connected');
  answers.length = 0;
  const say = (...messages: (Fields | Buffer | string)[]) => {
    for (const message of messages) server.tell(device.fingerprint, message);
  };
  /** All that was said before has been heard. */
  const settled = async () => {
    const beats = () => answers.filter(({ t }) => t === 'beat').length;
    const before = beats();
    say({ t: 'beat' });
    await expect.poll(beats).toBe(before + 1);
    return answers.filter(({ t }) => t !== 'beat');
  };
  return { server, peer, device, say, settled, box: server.boxOf(device.fingerprint) };
}

const request = (sealed: SealedTo, changes: object = {}) => {
  const c = sealed.seal('{"n":1}').toString('base64url');
  return { t: 'pair', ref: 1, from: 'ab'.repeat(32), e: sealed.e, c, ...changes };
};

test('a request is answered once: its keys would give a second answer away', async () => {
  const { device, say, settled, box } = await atServer();
  const sealed = new SealedTo(box, 'ot-relay-pair-v1');
  const changed = new SealedTo(box, 'ot-relay-pair-v1');
  say(request(sealed), request(sealed, { ref: 2 }), request(sealed, { ref: 3, e: `${sealed.e}=` }));
  say(request(changed, { ref: 4, c: sealed.seal('{"n":2}').toString('base64url') }));
  say(request(new SealedTo(box, 'ot-relay-pair-v1'), { ref: 5, from: 'somebody' }));
  await settled();
  const answers = await settled();
  const first = answers.find(({ ref }) => ref === 1)!;
  expect(sealed.open(Buffer.from(String(first.c), 'base64url'))).toBe('{"echo":{"n":1}}');
  expect(answers.filter((answer) => answer !== first)).toEqual(
    [2, 3, 4, 5].map((ref) => ({ t: 'pairReply', ref, error: 'stale' })),
  );
  expect(device.events.pair).toHaveBeenCalledTimes(1);
});

test('a box that has seen too many keys to remember gives way to another', async () => {
  const { server, device, say, box } = await atServer({ newBox: () => new OwnBox(2) });
  say(...[1, 2].map(() => request(new SealedTo(box, 'ot-relay-pair-v1'))));
  await expect.poll(() => device.client.state().status).toBe('error');
  device.client.nudge();
  await expect.poll(() => device.client.state().status).toBe('connected');
  expect(server.boxOf(device.fingerprint)).not.toBe(box);
});

test('only so many requests wait for an answer at once', async () => {
  const { device, say, settled, box } = await atServer();
  device.events.pair.mockReturnValue(new Promise(() => {}));
  say(...Array.from({ length: 65 }, (_, ref) => request(new SealedTo(box, 'ot-relay-pair-v1'), { ref })));
  expect(await settled()).toEqual([{ t: 'pairReply', ref: 64, error: 'failed' }]);
});

test('a server that asks on and on, and takes no answer, is left', async () => {
  const { server, device, say, box } = await atServer();
  device.events.pair.mockResolvedValue('x'.repeat(16_000));
  server.goDeaf();
  say(...Array.from({ length: 2500 }, () => request(new SealedTo(box, 'ot-relay-pair-v1'))));
  await expect.poll(() => device.client.state().status).toBe('error');
});

test('only a known device opens a tunnel, once for each key, and two at a time', async () => {
  const { device, peer, say, settled, box } = await atServer();
  const [stranger, [first, second, third]] = [
    new ScriptedPeer(),
    [1, 2, 3].map(() => new SealedTo(box, 'ot-relay-tunnel-v1')),
  ];
  const opened = peer.incoming(1, first!, box);
  say(opened);
  say({ ...opened, tid: 2 });
  say(stranger.incoming(3, second!, box));
  say({ ...stranger.incoming(4, second!, box), from: peer.fingerprint });
  say(peer.incoming(5, second!, stranger.publicKey));
  say(peer.incoming(6, second!, box));
  say(peer.incoming(7, third!, box));
  expect(await settled()).toEqual([2, 3, 4, 5, 7].map((tid) => ({ t: 'close', tid })));
  expect(device.tunnels.map(({ id }) => id)).toEqual([1, 6]);
});

test('a device that opens tunnels on and on is refused before it has filled the box', async () => {
  const { device, peer, say, settled, box } = await atServer();
  for (let tid = 0; tid < 700; tid++)
    say(peer.incoming(tid, new SealedTo(box, 'ot-relay-tunnel-v1'), box), { t: 'closed', tid });
  await settled();
  expect(device.tunnels).toHaveLength(600);
});

const [sealedFlag, moreFlag] = [1, 2];
const part = (flags: number, bytes: Uint8Array | string) => {
  const head = Buffer.from([0, 0, 0, 9, flags]);
  return Buffer.concat([head, Buffer.from(bytes as string)]);
};
const full = Buffer.alloc(60 * 1024);
const times = (count: number, frame: Buffer) => Array.from({ length: count }, () => frame);

test.each<[string, (key: SealedTo) => Buffer[], string[], boolean]>([
  [
    'a text, then bytes',
    (key) => [part(sealedFlag, key.seal('hi')), part(0, 'bytes')],
    ['text hi', 'bytes bytes'],
    true,
  ],
  [
    'a text in two parts',
    (key) => {
      const sealed = key.seal('hello');
      return [part(sealedFlag | moreFlag, sealed.subarray(0, 3)), part(sealedFlag, sealed.subarray(3))];
    },
    ['text hello'],
    true,
  ],
  ['bytes from who has proved nothing', () => [part(0, 'bytes')], [], false],
  ['a text of somebody else', (key) => [part(sealedFlag, key.seal('hi', 7))], [], false],
  ['a text that comes twice', (key) => times(2, part(sealedFlag, key.seal('hi'))), ['text hi'], false],
  ['a text that is too long', (key) => [part(sealedFlag, key.seal(Buffer.alloc(20_000)))], [], false],
  [
    'bytes without end',
    (key) => [part(sealedFlag, key.seal('hi')), ...times(137, part(moreFlag, full))],
    ['text hi'],
    false,
  ],
  [
    'tiny parts without end',
    (key) => [part(sealedFlag, key.seal('hi')), ...times(8193, part(moreFlag, ''))],
    ['text hi'],
    false,
  ],
])('%s through a tunnel', async (_, frames, expected, staysOpen) => {
  const { device, peer, say, settled, box } = await atServer();
  const key = new SealedTo(box, 'ot-relay-tunnel-v1');
  say(peer.incoming(9, key, box));
  await settled();
  const heard: string[] = [];
  device.tunnels[0]!.onMessage((bytes, isText) => heard.push(`${isText ? 'text' : 'bytes'} ${Buffer.from(bytes)}`));
  say(...frames(key), Buffer.from([0, 0, 0]), part(sealedFlag, key.seal('later', 1)));
  const answers = await settled();
  expect(heard.filter((text) => text !== 'text later')).toEqual(expected);
  expect(heard.includes('text later')).toBe(staysOpen);
  expect(answers).toEqual(staysOpen ? [] : [{ t: 'close', tid: 9 }]);
});

test('only known devices and those that prove their company are seen', async () => {
  const { device, peer, say, settled } = await atServer();
  const [company, mate, removed, other] = [1, 2, 3, 4].map(() => new ScriptedPeer());
  const cert = company!.certify(mate!.publicKey);
  const summary = { cert: company!.certify(device.publicKey), users: [], removed: [removed!.fingerprint] };
  device.client.setPeers([peer], true, undefined, summary);
  say(peer.presence({ boxSig: other!.sign('anything') }), mate!.presence());
  say(mate!.presence({ cert: other!.certify(mate!.publicKey) }), other!.presence({ cert }));
  say(
    other!.presence({ cert, pub: mate!.publicKey }),
    removed!.presence({ cert: company!.certify(removed!.publicKey) }),
  );
  say({ t: 'presence', fp: other!.fingerprint });
  await settled();
  expect(device.client.state().online).toEqual([]);

  const addrs = ['http://10.0.0.9:47811', 'http://10.0.0.9/path', 'file:///etc', 'http://u:p@10.0.0.9', 5];
  say(peer.presence({ addrs }), mate!.presence({ cert }));
  await settled();
  expect(device.client.state().online).toEqual([peer.fingerprint, mate!.fingerprint]);
  expect(device.client.addresses(peer.fingerprint)).toEqual(['http://10.0.0.9:47811']);

  device.client.setPeers([], true, undefined, { ...summary, removed: [mate!.fingerprint] });
  expect(device.client.state().online).toEqual([]);
  expect(device.events.presence.mock.calls).toEqual([
    [peer.fingerprint, true],
    [mate!.fingerprint, true],
    [peer.fingerprint, false],
    [mate!.fingerprint, false],
  ]);
});

test('who kept the company’s key and comes as many PCs fills neither the memory nor the place of a known one', async () => {
  const { device, peer, say, settled, box } = await atServer();
  const company = new ScriptedPeer();
  device.client.setPeers([peer], true, undefined, { cert: company.certify(device.publicKey), users: [], removed: [] });
  const mates = Array.from({ length: 1030 }, () => new ScriptedPeer());
  say(...mates.map((mate) => mate.presence({ cert: company.certify(mate.publicKey) })));
  await settled();
  expect(device.client.state().online).toHaveLength(1024);
  say(...mates.slice(0, 40).map((mate, tid) => mate.incoming(tid, new SealedTo(box, 'ot-relay-tunnel-v1'), box)));
  say(peer.presence(), peer.incoming(40, new SealedTo(box, 'ot-relay-tunnel-v1'), box));
  await settled();
  expect(device.client.isOnline(peer.fingerprint)).toBe(true);
  expect(device.tunnels.at(-1)?.fingerprint).toBe(peer.fingerprint);
});

test('nonsense changes nothing, and too large a message ends only the connection', async () => {
  const { device, say, settled } = await atServer();
  const kinds = 'ready presence incoming closed pair found opened pairReply error'.split(' ');
  const values = [undefined, null, -1, 1e99, '', 'x'.repeat(60), [[]], {}];
  const fields = 'n max online fp pub box boxSig addrs cert tid from e es code ref c src entries held'.split(' ');
  for (const t of kinds)
    for (const value of values) say({ ...Object.fromEntries(fields.map((field) => [field, value])), t });
  say('', 'null', '{', '['.repeat(60_000), randomBytes(1000), Buffer.alloc(0));
  await settled();
  expect(device.client.state()).toMatchObject({ status: 'connected', online: [], tunnels: [] });
  expect(device.log.problems()).toEqual([]);

  say(Buffer.alloc(71 * 1024));
  await expect.poll(() => device.client.state().status).toBe('error');
});
