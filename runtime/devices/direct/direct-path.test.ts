import { createSocket } from 'node:dgram';
import { expect, onTestFinished, test } from 'vitest';
import { RTCPeerConnection } from 'werift';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { testDevice, wirePair } from '../link/link.test-support.ts';
import type { LinkWire } from '../link/link-wire.ts';
import { acceptLink, dialLink } from '../link/open-link.ts';
import type { Tunnel } from '../relay/relay-ways.ts';
import { DirectPath } from './direct-path.ts';

interface Options {
  stun?: string[];
  tunnel?: Tunnel;
}

function directPath({ stun = [], tunnel }: Options = {}) {
  const [clock, log] = [new ManualClock(), memoryLog()];
  const settings: { stun?: string[] } = { stun };
  const path = new DirectPath({
    clock,
    log,
    stun: () => settings.stun,
    tunnel: () => tunnel && Promise.resolve(tunnel),
    isLinked: () => true,
  });
  return { path, clock, log, settings };
}

function tunnelPair(): [Tunnel, Tunnel] {
  const [first, second] = wirePair();
  return [Object.assign(first, { fingerprint: 'second' }), Object.assign(second, { fingerprint: 'first' })];
}

function nextText(wire: LinkWire): Promise<string> {
  return new Promise((resolve) => wire.onMessage((frame) => resolve(Buffer.from(frame).toString())));
}

async function openPath() {
  const [near, far] = tunnelPair();
  const descriptions = Promise.all([nextText(near), nextText(far)]);
  const dialled = directPath({ tunnel: near }).path.dial('second');
  const answered = nextText(far).then((offer) => directPath().path.answer(far, offer));
  const [from, to] = await Promise.all([dialled, answered]);
  if (!from) throw new Error('not dialled');
  onTestFinished(() => to.close());
  return { from, to, descriptions: await descriptions };
}

test('a link runs over a direct path, and ends on both sides', async () => {
  const { from: near, to: far } = await openPath();
  const [dialler, listener] = [testDevice('dev_a'), testDevice('dev_b')];
  const [from, to] = await Promise.all([
    dialLink(near, dialler, { expect: () => 'dev_b' }),
    acceptLink(far, listener, { trust: () => ({ deviceId: 'dev_a' }) }),
  ]);
  near.trusted?.();
  far.trusted?.();
  const big = 'x'.repeat(5_000_000);
  const got: unknown[] = [];
  to.onMessage((message) => got.push(message));
  from.send(big);
  from.send('after it');
  await expect.poll(() => got.length).toBe(2);
  expect(got[0] === big && got[1]).toBe('after it');
  from.close();
  await expect.poll(() => to.closed).toBe(true);
});

test("a stranger's forged goodbye does not silence a path", async () => {
  const { from, to, descriptions } = await openPath();
  const goodbye = Buffer.from([21, 254, 253, 0, 0, 0, 0, 0, 0, 0, 9, 0, 2, 1, 0]);
  const stranger = createSocket('udp4');
  onTestFinished(() => void stranger.close());
  for (const [, host = '', port] of descriptions.join().matchAll(/udp \d+ ([\d.]+) (\d+) typ host/g))
    await new Promise((sent) => stranger.send(goodbye, Number(port), host, sent));
  const heard = nextText(to);
  from.send('still here');
  expect(await heard).toBe('still here');
});

test('a packet that makes no sense closes the path, and nothing else', async () => {
  const [near, far] = tunnelPair();
  const offer = nextText(far);
  const dialled = directPath({ tunnel: near }).path.dial('second');
  const peer = new RTCPeerConnection({ iceServers: [] });
  onTestFinished(() => peer.close());
  await peer.setRemoteDescription({ type: 'offer', sdp: JSON.parse(await offer).sdp });
  await peer.setLocalDescription(await peer.createAnswer());
  far.send(JSON.stringify({ t: 'rtc-pc', v: 1, op: 'answer', sdp: peer.localDescription?.sdp }));
  const wire = await dialled;
  const closed = new Promise((resolve) => wire?.onClose(resolve));
  await peer.sctpTransport?.dtlsTransport.sendData(Buffer.from([1, 2, 3]));
  expect(await closed).toBe(1006);
});

test('says why it answers no offer', async () => {
  const { path, settings, clock } = directPath();
  const refusal = async (offer: object) => {
    const [near, far] = tunnelPair();
    const answer = nextText(near);
    await expect(path.answer(far, JSON.stringify({ t: 'rtc-pc', v: 1, op: 'offer', ...offer }))).rejects.toThrow();
    return JSON.parse(await answer).why;
  };
  expect(await refusal({ v: 2 })).toBe('version');
  settings.stun = undefined;
  expect(await refusal({})).toBe('off');
  settings.stun = [];
  const many = `v=0\r\n${'m=audio 9 UDP/TLS/RTP/SAVPF 0\r\n'.repeat(50)}`;
  const bad = [undefined, 'x'.repeat(12 * 1024 + 1), 'v=0', many, 'm=application 9 UDP/DTLS/SCTP x\r\n', 7];
  for (const sdp of bad) expect(await refusal({ sdp })).toBe('failed');
  expect(await refusal({})).toBe('later');
  clock.advance(10 * 60_000);
  expect(await refusal({})).toBe('failed');
});

test('an offer that came to nothing is not repeated for half an hour', async () => {
  const [near, far] = tunnelPair();
  const { path, clock, log } = directPath({ tunnel: near });
  const dialled = path.dial('second');
  await nextText(far);
  far.send(JSON.stringify({ t: 'rtc-pc', v: 1, op: 'no', why: 'later' }));
  await expect(dialled).rejects.toThrow('no direct path (later)');
  expect(log.entries.at(-1)).toMatchObject({ message: 'pc rtc', fields: { outcome: 'later' } });
  clock.advance(30 * 60_000 - 1);
  expect(path.dial('second')).toBeUndefined();
  clock.advance(1);
  const again = path.dial('second');
  far.close();
  await expect(again).rejects.toThrow('no direct path (closed)');
});
