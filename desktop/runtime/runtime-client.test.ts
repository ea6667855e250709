import { expect, test } from 'vitest';
import { portPair } from '../../common/desktop/port-pair.ts';
import type { RpcRequest } from '../../common/rpc.ts';
import { RuntimeClient } from './runtime-client.ts';

/** The runtime's end of a new port, with what it was asked. */
function attach(client: RuntimeClient) {
  const [ours, port] = portPair();
  const asked: RpcRequest[] = [];
  port.onMessage((request) => asked.push(request as RpcRequest));
  client.attach(ours);
  return { port, asked };
}

test('a topic is held as long as somebody wants it, also by the next runtime', async () => {
  const client = new RuntimeClient();
  const first = attach(client);
  void client.subscribe('system');
  const release = await client.subscribe('system');
  release();
  release();
  expect(first.asked.map(({ method }) => method)).toEqual(['events.subscribe']);
  const second = attach(client);
  expect(second.asked).toMatchObject([{ method: 'events.subscribe', params: { topics: ['system'] } }]);
});

test('a call fails with its port, and takes no answer but its own', async () => {
  const client = new RuntimeClient({ timeoutMs: 60_000 });
  await expect(client.call('agents.list')).rejects.toThrow('The runtime is not running.');
  const ready = client.ready().then(() => client.call('agents.list'));
  const { port, asked } = attach(client);
  await expect.poll(() => asked.length).toBe(1);
  port.post({ id: String(asked[0]?.id), result: 'from nobody' });
  port.post({ id: asked[0]?.id, error: { code: 'conflict', message: 'Busy.', retryAfterMs: 5 } });
  await expect(ready).rejects.toMatchObject({ code: 'conflict', message: 'Busy.', retryAfterMs: 5 });

  const replaced = client.call('agents.list');
  const next = attach(client);
  await expect(replaced).rejects.toThrow('The runtime restarted.');
  const lost = client.call('agents.list');
  next.port.close();
  await expect(lost).rejects.toThrow('The runtime is not running.');
});
