import { expect, test, vi } from 'vitest';
import { streamFetch } from '../../models/http/stream-fetch.ts';
import { McpHttpTransport } from './http/http-transport.ts';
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

test.each([
  ['https://a.example/mcp#x', undefined],
  ['http://[::1]:1/mcp', undefined],
  ['http://192.168.1.5:80/mcp', undefined],
  [
    'http://nas.local/mcp',
    'Plain http:// works only for a home address you added yourself: remove this app, then add it in Settings › Apps › Add by address.',
  ],
  ['http://10.example.com/mcp', 'The app address must start with https://.'],
  ['ftp://127.0.0.1/mcp', 'The app address must start with https://.'],
  ['https://me:pw@a.example/', 'The app address may not contain a user name or password.'],
  ['a.example', 'The app address is not a valid web address.'],
])('the address %s', (url, refusal) => {
  const connect = () =>
    new McpHttpTransport({ url, home: 'http://192.168.1.5' }, { fetch: streamFetch, incoming() {} });
  if (refusal) expect(connect).toThrow(refusal);
  else expect(connect).not.toThrow();
});
