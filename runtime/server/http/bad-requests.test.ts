import { once } from 'node:events';
import { connect as connectTcp } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { method } from '../../../common/methods/method.ts';
import { type Asking, ask } from '../../../tests/support/http-client.ts';
import { testServer, personToken as token } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { portsFromElsewhere } from './elsewhere.test-support.ts';

const call = (method: unknown, params?: unknown): Asking => ({
  token,
  body: JSON.stringify({ id: 7, method, params }),
});
const tenMegabytes = 'x'.repeat(10_000_000);
const foreign = { origin: 'https://evil.example' };

test('each bad request gets its refusal, and the server goes on', async () => {
  const services = await testServices();
  const { port } = await testServer(services);
  const oneRequest = 'Send one RPC request: {"id": 1, "method": "…", "params": {…}}.';
  const topicsHint = 'Name 1 to 64 topics: /events?topics=chats,chat:<id>.';
  const cases: [path: string, asking: Asking, status: number, message: string][] = [
    ['/rpc', call('no.such'), 200, 'Unknown method.'],
    ['/rpc', call('constructor'), 200, 'Unknown method.'],
    ['/rpc', call('x'.repeat(81)), 200, 'Invalid method name.'],
    ['/rpc', call('rpc.methods', []), 200, 'Invalid parameter "params": expected an object.'],
    [
      '/rpc',
      call('rpc.methods', { match: 5 }),
      200,
      'Invalid parameter "match": expected string or null, got integer.',
    ],
    [
      '/rpc',
      call('rpc.methods', { x: 1 }),
      200,
      'Invalid parameter "params.x": unknown property – the method takes match.',
    ],
    ['/rpc', call(5), 400, oneRequest],
    ['/rpc', { token, body: '[]' }, 400, oneRequest],
    ['/rpc', { token, body: '{' }, 400, 'Request body is not valid JSON.'],
    ['/rpc', { token, body: '' }, 400, 'Request body is empty.'],
    ['/rpc', { token, body: tenMegabytes }, 413, 'Request body too large.'],
    [
      '/rpc',
      { token, body: tenMegabytes, headers: { 'transfer-encoding': 'chunked' } },
      413,
      'Request body too large.',
    ],
    ['/rpc', { token }, 405, 'Use POST.'],
    ['/rpc', { body: '{}' }, 401, 'A valid token is required.'],
    ['/rpc', { body: '{}', token: `${token}x` }, 401, 'A valid token is required.'],
    [`/rpc?token=${token}`, { body: '{}' }, 401, 'A valid token is required.'],
    ['/rpc', { ...call('session.info'), headers: foreign }, 403, 'Origin not allowed.'],
    ['/rpc', { ...call('session.info'), headers: { origin: 'null' } }, 403, 'Origin not allowed.'],
    ['/', { headers: { host: 'evil.example' } }, 403, 'Host not allowed.'],
    ['/events?topics=chats', { token, headers: foreign }, 403, 'Origin not allowed.'],
    ['/events?topics=chats', { token, body: '' }, 405, 'Use GET.'],
    ['/events?topics=', { token }, 400, topicsHint],
    ['/events?topics=chats,chat:', { token }, 400, topicsHint],
    ['/ws', {}, 426, 'WebSocket upgrade required.'],
    ['/', { method: 'DELETE' }, 405, 'Method not allowed.'],
    ['*', { method: 'OPTIONS' }, 400, 'Invalid request URL.'],
    ['/mcp', { body: '{}', headers: { 'x-forwarded-for': '1.2.3.4' } }, 403, 'MCP is only available on this computer.'],
    ['/mcp', { body: '{' }, 400, 'Parse error.'],
    ['/mcp', { body: tenMegabytes }, 413, 'Request too large.'],
  ];
  for (const [path, asking, status, message] of cases) {
    const answer = await ask(port, path, asking);
    expect([answer.status, answer.json.error?.message], path).toEqual([status, message]);
    expect(answer.headers).toMatchObject({ 'x-content-type-options': 'nosniff', 'cache-control': 'no-store' });
  }
  expect(await text(connectTcp(port, '127.0.0.1').end('nonsense\r\n\r\n'))).toMatch(/^HTTP\/1.1 400 Bad Request\r\n/);
  const fine = await ask(port, '/rpc', {
    token,
    body: '{"id":"7","method":"session.info"}',
    headers: { origin: `http://localhost:${port}` },
  });
  expect(fine.json).toMatchObject({ id: 0, result: { kind: 'owner' } });
  expect(services.log.problems()).toEqual([]);
});

test('an upgrade is refused by host, origin, path and peer mode', async () => {
  const services = await testServices({ devices: { accept: async () => {} } });
  const own = services.pcs.self()?.fingerprint.toUpperCase();
  const { port } = await testServer(services, { peerMode: () => 'tailscale' });
  const { lan, tailnet } = await portsFromElsewhere(port);
  const cases: [port: number, path: string, status: number, headers?: Record<string, string>][] = [
    [port, '/ws', 403, foreign],
    [port, '/ws', 403, { host: 'evil.example' }],
    [port, '/other', 404],
    [lan, '/peer', 403],
    [tailnet, '/peer?to=def', 421],
    [tailnet, `/peer?to=${own}`, 101],
  ];
  for (const [via, path, status, headers] of cases) {
    const opened = once(new WebSocket(`ws://127.0.0.1:${via}${path}`, { headers }), 'open');
    expect(
      await opened.then(
        () => '101',
        (error) => error.message,
      ),
      path,
    ).toContain(String(status));
  }
  expect((await ask(lan, '/.well-known/ostrel')).json.error?.message).toBe(
    'This PC does not accept linked PCs on this address.',
  );
});

test('frames that are no request get no answer, and a failing handler neither closes the socket nor tells its secret', async () => {
  const services = await testServices({ secrets: { redact: (said) => said.replace('hunter2', '***') } });
  const { registry, connect } = await testServer(services);
  registry.add('probe.fail', { agent: 'open', params: method().takes('A probe.').schema }, () =>
    Promise.reject(new Error('bad key hunter2')),
  );
  const client = await connect();
  const frames: string[] = [];
  client.socket.on('message', (frame) => frames.push(String(frame)));
  for (const frame of ['{', 'null', '[]', '{"method":"session.info"}', '{"id":"1","method":"session.info"}'])
    client.socket.send(frame);

  await expect(client.call('probe.fail')).rejects.toMatchObject({ code: 'internal' });

  expect(frames).toEqual(['{"id":1,"error":{"code":"internal","message":"Something went wrong. It was logged."}}']);
  expect(services.log.entries.at(-1)).toEqual({
    level: 'error',
    message: 'rpc handler failed',
    fields: { method: 'probe.fail', error: 'bad key ***' },
  });
  await client.call('session.info');
  client.socket.send(tenMegabytes);
  expect((await client.closed).code).toBe(1009);
});

test("an engine's request reaches the MCP server without its credentials, and the answer cannot open the server up", async () => {
  const handle = async (given: string | undefined, body: unknown, headers: object) => ({
    status: 202,
    headers: { 'Mcp-Session-Id': 's1', 'Access-Control-Allow-Origin': '*', 'Content-Length': '1', Broken: 'a\r\nb' },
    body: { given, body, headers: Object.keys(headers).sort() },
  });
  const { port } = await testServer(await testServices({ mcp: { handle, isOpen: () => false } }));
  const answer = await ask(port, '/mcp/0123456789abcdef/', {
    token: 'other',
    body: '{"a":1}',
    headers: { cookie: 'c' },
  });
  expect(answer.json).toEqual({
    given: '0123456789abcdef',
    body: { a: 1 },
    headers: ['connection', 'content-length', 'host'],
  });
  expect([answer.status, answer.headers['mcp-session-id'], answer.headers['access-control-allow-origin']]).toEqual([
    202,
    's1',
    undefined,
  ]);
});
