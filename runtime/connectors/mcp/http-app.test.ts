import { expect, test, vi } from 'vitest';
import { streamFetch } from '../../net/outgoing/stream-fetch.ts';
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
  expect(changed).toHaveBeenCalledOnce();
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

test('a call that the agent gives up, or that the app dies in, may have had an effect', async () => {
  const { app, client } = await openApp();
  const stop = new AbortController();
  const stopped = client.callTool('hang', {}, { signal: stop.signal });
  await vi.waitFor(() => expect(app.methods()).toContain('tools/call'));
  stop.abort('by the person');
  await expect(stopped).rejects.toMatchObject({ message: 'The call was cancelled.', sent: true });
  const told = { requestId: 2, reason: 'The request was cancelled.' };
  await vi.waitFor(() => expect(app.heard.at(-1)?.message?.params).toEqual(told));

  const cutOff = client.callTool('hang', {});
  await vi.waitFor(() => expect(app.heard.at(-1)?.message?.method).toBe('tools/call'));
  app.close();
  await expect(cutOff).rejects.toMatchObject({ name: 'McpTransportError', sent: true });
  await expect(client.callTool('echo', {})).rejects.toMatchObject({
    message: 'The app could not be reached.',
    sent: false,
    refused: true,
  });
});

test('headers are asked for with every request, and none of them breaks the protocol', async () => {
  const { app, url } = await fakeApp();
  const tokens = new Set(['first']);
  app.tokens = tokens;
  let asked = 0;
  const headers = async () => {
    const own = { Authorization: 'old', authorization: `Bearer ${[...tokens].at(-1)}`, 'X-Key': 'k', 'x-bad': 'a\nb' };
    return { ...own, 'x-count': String(++asked), 'Mcp-Session-Id': 'mine', 'content-type': 'text/plain', 'x y': '1' };
  };
  const client = clientFor({ url, headers });
  await client.open();
  tokens.clear();
  tokens.add('second');
  await client.listTools();
  const { headers: sent = {} } = app.heard.at(-1) ?? {};
  expect(sent).toMatchObject({ 'x-key': 'k', 'x-count': '3', 'content-type': 'application/json' });
  expect(sent).not.toHaveProperty('x-bad');

  app.challenge = 'Bearer scope="read"';
  await expect(clientFor({ url }).open()).rejects.toMatchObject({ name: 'McpAuthRequired', scope: 'read' });
  expect(app.methods().at(-1)).toBe('initialize');
});

test('a call that is given up does not wait for its headers, nor does the end of the connection', async () => {
  const { url } = await fakeApp();
  let headers = async () => ({});
  const client = clientFor({ url, headers: () => headers() });
  await client.open();
  headers = () => new Promise(() => {});
  const call = client.callTool('echo', {}, { signal: AbortSignal.timeout(1) });
  await expect(call).rejects.toMatchObject({ name: 'TimeoutError' });
  await client.close();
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
