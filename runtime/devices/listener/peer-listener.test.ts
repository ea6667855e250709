import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { testServices } from '../../../tests/support/test-services.ts';
import type { PairingEndpoint } from '../../net/incoming/pair-post.ts';
import { PeerListener } from './peer-listener.ts';
import { PeerRouter } from './peer-router.ts';

async function listening(
  handle: PairingEndpoint['handle'] = () => new Promise(() => {}),
  loopback = () => ['127.0.0.1'],
) {
  const services = await testServices();
  const pairing = { wellKnown: () => ({}), handle };
  const router = new PeerRouter({ services, pairing, phones: { acceptDirect: () => new Promise(() => {}) } });
  const listener = new PeerListener({
    services,
    router,
    config: () => ({ mode: 'lan', port: 0 }),
    opened() {},
    isNeeded: () => true,
    loopback,
  });
  await listener.start();
  return { router, listener };
}

test('neither a device that waits for its answer nor one that cannot be let in keeps the runtime from its work', async () => {
  let asked = () => {};
  const isAsked = new Promise<void>((resolve) => (asked = resolve));
  const { router, listener } = await listening(() => {
    asked();
    return new Promise(() => {});
  });
  router.createServer('lan').emit('error', new Error('accept EMFILE'));

  const answer = fetch(`http://127.0.0.1:${listener.port}/peer/pair`, { method: 'POST', body: '{}' });
  const cut = expect(answer).rejects.toThrow();
  await isAsked;
  await listener.close();
  await cut;
});

test('a PC that gets another address while it listens is there, too, and keeps its port', async () => {
  const addresses = ['127.0.0.1'];
  const { listener } = await listening(undefined, () => addresses);
  onTestFinished(() => listener.close());
  const { port } = listener;
  addresses.push('127.0.0.2');
  await listener.update(true);
  for (const address of addresses)
    expect((await fetch(`http://${address}:${port}/.well-known/ostrel`)).status).toBe(200);
});

/** Opens links from addresses of one's choice. */
async function door() {
  const { listener } = await listening();
  onTestFinished(() => listener.close());
  return async (localAddress: string, path = '/peer') => {
    const socket = new WebSocket(`ws://127.0.0.1:${listener.port}${path}`, { localAddress }).on('error', () => {});
    onTestFinished(() => socket.terminate());
    await once(socket, 'open');
    return socket;
  };
}

test('links that a crowd opens and leaves silent take no place of one that is about to speak', async () => {
  const open = await door();
  const laptop = await open('127.0.0.2');
  const closed = once(laptop, 'close');
  for (let n = 3; n < 40; n++) await open(`127.0.0.${n}`);
  laptop.send('{}');
  expect(await closed).toEqual([4000, Buffer.from('handshake failed')]);
});

test('a crowd that speaks, and is refused or proves nothing, takes no place of a phone on a slow line', async () => {
  const open = await door();
  const phone = await open('127.0.0.2', '/peer/phone');
  phone.send('{}');
  for (let n = 0; n < 400; n++) {
    const stranger = await open(`127.0.1.${n % 200}`, n % 4 ? '/peer' : '/peer/phone');
    stranger.send('{}');
    stranger.pause();
  }
  phone.ping();
  await once(phone, 'pong');
});
