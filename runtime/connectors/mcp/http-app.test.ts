import { expect, test, vi } from 'vitest';
import { clientFor, fakeApp } from './open-app.test-support.ts';

async function openApp() {
  const { app, url } = await fakeApp();
  const client = clientFor({ url });
  await client.open();
  return { app, url, client };
}

test('an app is opened, listed, called and left', async () => {
  const { app, client } = await openApp();
  const changed = vi.fn();
  client.onToolsChanged(changed);
  expect(client.info).toEqual({ protocolVersion: '2025-11-25', name: 'Fake app', version: '1.0' });
  expect((await client.listTools()).map(({ name }) => name)).toEqual(['echo', 'hang', 'reconnect']);
  expect(await client.callTool('echo', { a: 'ü' })).toEqual({ content: [{ type: 'text', text: '{"a":"ü"}' }] });
  await client.close();
  await expect(client.callTool('echo', {})).rejects.toMatchObject({
    message: 'The connection to the app is closed.',
    sent: false,
  });
  expect(app.methods()).toEqual(['initialize', 'notifications/initialized', 'tools/list', 'tools/call', 'DELETE']);
});

test('calls that meet a lost session open one new session and are repeated', async () => {
  const { app, client } = await openApp();
  app.loseSessions();
  const results = await Promise.all([1, 2, 3].map((n) => client.callTool('echo', { n })));
  expect(results.map(({ content }) => content)).toEqual([1, 2, 3].map((n) => [{ type: 'text', text: `{"n":${n}}` }]));
  expect(app.methods().filter((method) => method === 'initialize')).toHaveLength(2);
});

test('a call whose stream the app closes is answered on the next one', async () => {
  const { app, client } = await openApp();
  expect(await client.callTool('reconnect', {})).toEqual({ content: [{ type: 'text', text: '{}' }] });
  expect(app.methods()).toContain('GET');
});
