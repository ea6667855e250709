import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { testServices } from '../../../tests/support/test-services.ts';
import type { PairingEndpoint } from '../../net/incoming/pair-post.ts';
import { PeerListener } from './peer-listener.ts';
import { PeerRouter } from './peer-router.ts';

async function listening(handle: PairingEndpoint['handle'] = () => new Promise(() => {})) {
  const services = await testServices();
  const pairing = { wellKnown: () => ({}), handle };
  const router = new PeerRouter({ services, pairing, phones: { acceptDirect: async () => '' } });
  const listener = new PeerListener({
    services,
    router,
    config: () => ({ mode: 'lan', port: 0 }),
    opened() {},
    isNeeded: () => true,
    onlyLoopback: true,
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

test('links that a crowd opens and leaves silent take no place of one that is about to speak', async () => {
  const { listener } = await listening();
  onTestFinished(() => listener.close());
  const open = async (localAddress: string) => {
    const socket = new WebSocket(`ws://127.0.0.1:${listener.port}/peer`, { localAddress }).on('error', () => {});
    onTestFinished(() => socket.terminate());
    await once(socket, 'open');
    return socket;
  };
  const laptop = await open('127.0.0.2');
  const closed = once(laptop, 'close');
  for (let n = 3; n < 40; n++) await open(`127.0.0.${n}`);
  laptop.send('{}');
  expect(await closed).toEqual([4000, Buffer.from('handshake failed')]);
});
