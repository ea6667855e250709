import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { PeerListener } from './peer-listener.ts';
import { PeerRouter } from './peer-router.ts';

test('neither a device that waits for its answer nor one that cannot be let in keeps the runtime from its work', async () => {
  const services = await testServices();
  let asked = () => {};
  const isAsked = new Promise<void>((resolve) => (asked = resolve));
  const handle = () => {
    asked();
    return new Promise<never>(() => {});
  };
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
  router.createServer('lan').emit('error', new Error('accept EMFILE'));

  const answer = fetch(`http://127.0.0.1:${listener.port}/peer/pair`, { method: 'POST', body: '{}' });
  const cut = expect(answer).rejects.toThrow();
  await isAsked;
  await listener.close();
  await cut;
});
