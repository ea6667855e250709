import { expect, test } from 'vitest';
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
