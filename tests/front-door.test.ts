import { once } from 'node:events';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { ask, openEventStream } from './support/http-client.ts';
import { launchRuntime } from './support/runtime.ts';

test('the runtime turns away what is wrong, and tells sockets and streams of a change', async () => {
  const runtime = await launchRuntime();
  const { port, token, launchToken } = runtime;
  const socket = await runtime.connect();
  await socket.subscribe('system');
  const stream = await openEventStream(port, token, 'system');
  await expect.poll(() => stream.events[0]).toBeDefined();

  // `fetch` gives up on a connection that is reset while it still sends, and would never see this answer.
  const headers = { authorization: `Bearer ${token}` };
  expect((await fetch(`${runtime.url}/rpc`, { method: 'POST', headers, body: 'x'.repeat(10_000_000) })).status).toBe(
    413,
  );
  expect((await ask(port, '/%2e%2e/runtime/runtime-cli.js')).status).toBe(404);
  await expect(runtime.call('system.info', {}, 'wrong')).rejects.toThrow('A valid token is required.');
  const secure = { security: { mode: 'secure' } };
  await expect(runtime.call('settings.update', secure, launchToken)).rejects.toThrow(
    'The security mode and its switches',
  );

  await runtime.call('settings.update', secure);
  await expect(runtime.call('settings.update', { day: {} }, launchToken)).rejects.toThrow('names no agent');
  for (const { events } of [socket, stream]) {
    await expect.poll(() => events.find(({ event }) => event === 'settings.updated')).toMatchObject({ data: secure });
  }
  expect(await runtime.call('system.root')).toMatchObject({ path: runtime.data, notices: [] });

  expect(await runtime.stop()).toBe(0);
  expect(runtime.problems()).toEqual([]);
});

test('whatever a stranger greets with, the runtime goes on', async () => {
  const runtime = await launchRuntime();
  const [key, weak] = [9, 0].map((byte) => Buffer.alloc(32, byte).toString('base64url'));
  const connect = async (localAddress?: string) => {
    const socket = new WebSocket(`${runtime.url.replace('http', 'ws')}/ws`, { localAddress });
    await once(socket, 'open');
    return socket;
  };
  const closes = [
    [{ key, eph: weak }, 4400],
    [{ key: weak, eph: key }, 4400],
    [{ key, eph: key, mark: {} }, 4404],
  ] as const;
  for (const [greeting, code] of closes) {
    const socket = await connect();
    socket.send(JSON.stringify(greeting));
    expect((await once(socket, 'close'))[0]).toBe(code);
  }
  // Who is slower than a crowd of others keeps their place.
  const slow = await connect();
  await Promise.all(Array.from({ length: 40 }, () => connect('127.0.1.9')));
  slow.send('{}');
  expect((await once(slow, 'close'))[0]).toBe(4400);
  expect(runtime.problems()).toEqual([]);
});
