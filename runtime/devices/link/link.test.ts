import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { verifySignature } from '../../storage/devices/keys.ts';
import { newEphemeral, sharedSecret } from './agreement.ts';
import { linkProtocol } from './handshake.ts';
import { linked, testDevice, wirePair } from './link.test-support.ts';
import { acceptLink, dialLink } from './open-link.ts';

const changed = (change: (fields: Record<string, unknown>) => object) => (frame: string | Uint8Array, index: number) =>
  index === 0 && typeof frame === 'string' ? [JSON.stringify(change(JSON.parse(frame)))] : [frame];

test('two devices prove themselves, and hear each other in order', async () => {
  const [alice, bob] = [testDevice('dev_a'), testDevice('dev_b')];
  const [from, to] = wirePair((frame, index) => (index === 0 ? [frame, frame] : [frame]));
  const trust = vi.fn(async () => ({ deviceId: 'as known here' }));
  const rows = [{ n: 1 }, { n: 2 }, { n: 3 }, { n: 4 }];
  const [a, b] = await Promise.all([
    dialLink(from, { ...alice, rows }, { expect: () => 'dev_b' }),
    acceptLink(to, { ...bob, app: 'not a version' }, { trust }),
  ]);
  expect(trust).toHaveBeenCalledWith(alice.publicKey, 'dev_a', rows.slice(0, 3));
  expect([a.peer, b.peer]).toMatchObject([
    { id: 'dev_b', version: { p: linkProtocol } },
    { id: 'as known here', version: { p: linkProtocol, app: '1.2.3' } },
  ]);

  a.send('before anybody listens');
  a.send({ n: 1 });
  await setImmediate();
  const heard: unknown[] = [];
  b.onMessage((message) => heard.push(message));
  a.send({ n: 2 });
  await setImmediate();
  expect(heard).toEqual(['before anybody listens', { n: 1 }, { n: 2 }]);
  expect(() => a.send('x'.repeat(8 * 1024 * 1024 - 25))).toThrow('Too large for the link: 8.0 MB');
  a.send('x'.repeat(8 * 1024 * 1024 - 26));
  await setImmediate();
  b.close();
  await setImmediate();
  expect(heard).toHaveLength(4);
  expect(a.closed).toBe(true);
});

const other = testDevice('dev_c');

test.each<[string, Parameters<typeof wirePair>[0], string, string?]>([
  [
    'another device in the middle',
    changed((hello) => ({ ...hello, eph: Buffer.from(newEphemeral().publicKey).toString('base64url') })),
    "the other device's signature",
  ],
  [
    'a borrowed key',
    changed((hello) => ({ ...hello, pub: Buffer.from(other.publicKey).toString('base64url') })),
    "the other device's signature",
  ],
  [
    'a key under another spelling',
    changed((hello) => ({ ...hello, pub: `${hello.pub}=` })),
    'timed out',
    'invalid pub',
  ],
  ['no proof', (frame, index) => [index === 1 ? '{"t":"auth","sig":"AAAA"}' : frame], '', 'signature is not valid'],
  ['a flood', (frame) => [frame, ...Array.from({ length: 300 }, () => Buffer.alloc(9))], '', 'unexpected frame'],
  ['no JSON', () => ['{'], 'timed out', 'invalid JSON'],
])('%s gets no link', async (_, tamper, atDialler, atListener) => {
  const [from, to] = wirePair(tamper);
  const signal = AbortSignal.timeout(200);
  const admit = vi.fn(async () => true);
  const [a, b] = await Promise.allSettled([
    dialLink(from, testDevice('dev_a'), { expect: () => 'dev_b', signal }),
    acceptLink(to, testDevice('dev_b'), { trust: () => ({ deviceId: 'dev_a', admit }), signal }),
  ]);
  if (atDialler) expect(String(a.status === 'rejected' && a.reason)).toContain(atDialler);
  expect(b.status).toBe('rejected');
  if (atListener) expect(String(b.status === 'rejected' && b.reason)).toContain(atListener);
  expect(admit).not.toHaveBeenCalled();
});

test('a device hears that it was removed once it has proved its key, and nobody else hears it in its place', async () => {
  const [home, studio] = [testDevice('dev_a'), testDevice('dev_b')];
  const farewell = vi.fn(() => [{ key: 'home' }]);
  const meet = async (dialler: typeof home) => {
    const [from, to] = wirePair();
    const heard = vi.fn();
    const ends = await Promise.allSettled([
      dialLink(from, dialler, { expect: () => 'dev_b', removed: heard, signal: AbortSignal.timeout(200) }),
      acceptLink(to, studio, { trust: () => undefined, farewell: () => farewell, signal: AbortSignal.timeout(200) }),
    ]);
    expect(ends.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
    return heard.mock.calls;
  };
  expect(await meet({ ...home, sign: other.sign })).toEqual([]);
  expect(farewell).not.toHaveBeenCalled();
  expect(await meet(home)).toEqual([[[{ key: 'home' }], true]]);
});

test('a device that is not meant, not known or itself is turned away', async () => {
  const [alice, bob] = [testDevice('dev_a'), testDevice('dev_b')];
  const meet = async (listener: typeof bob, expected: string | undefined, isKnown: boolean) => {
    const [from, to] = wirePair();
    const ends = await Promise.allSettled([
      dialLink(from, alice, { expect: () => expected, signal: AbortSignal.timeout(200) }),
      acceptLink(to, listener, {
        trust: () => (isKnown ? { deviceId: 'dev_a' } : undefined),
        signal: AbortSignal.timeout(200),
      }),
    ]);
    expect(ends.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
    return [from.closedWith, to.closedWith];
  };
  expect((await meet(bob, undefined, true))[0]).toEqual([4003, 'unexpected peer']);
  expect((await meet(bob, 'dev_b', false))[1]).toEqual([4003, 'unknown device']);
  expect((await meet(alice, 'dev_a', true))[1]).toEqual([4000, 'self']);
});

test.each<[string, (frame: Buffer) => (string | Buffer)[]]>([
  ['replayed', (frame) => [frame, frame]],
  ['changed', (frame) => [Buffer.concat([frame.subarray(0, -1), Buffer.from([(frame.at(-1) ?? 0) ^ 1])])]],
  ['text', () => ['{}']],
  ['too short', (frame) => [frame.subarray(0, 23)]],
])('a %s frame ends the link', async (_, attack) => {
  const { a, b, wires } = await linked();
  const heard: unknown[] = [];
  b.onMessage((message) => heard.push(message));
  a.send(1);
  await setImmediate();
  const frame = Buffer.from(wires[0].sent.at(-1) as Uint8Array);
  for (const forged of attack(frame)) b.receive(Buffer.from(forged), typeof forged === 'string');
  expect(b.closed).toBe(true);
  expect(heard).toEqual([1]);
});

test('a device that has gone while it was admitted gets no channel', async () => {
  const [from, to] = wirePair();
  const admit = async () => {
    from.close();
    await setImmediate();
    await setImmediate();
    return true;
  };
  const dial = dialLink(from, testDevice('dev_a'), { expect: () => 'dev_b' });
  const accept = acceptLink(to, testDevice('dev_b'), { trust: () => ({ deviceId: 'dev_a', admit }) });
  await expect(accept).rejects.toThrow('closed the connection');
  await dial;
});

test('keys that prove nothing are refused', () => {
  const { privateKey } = newEphemeral();
  expect(() => sharedSecret(privateKey, new Uint8Array(31))).toThrow('bad key');
  expect(() => sharedSecret(privateKey, new Uint8Array(32))).toThrow('weak key');
  const [weak, signature] = [new Uint8Array(32), new Uint8Array(64)];
  weak[0] = 1;
  signature[0] = 1;
  for (const text of ['any', 'text']) expect(verifySignature(weak, Buffer.from(text), signature)).toBe(false);
});
