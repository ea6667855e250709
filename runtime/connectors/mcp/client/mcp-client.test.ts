import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { HttpStatusError, McpProtocolError, McpTransportError, SessionExpired } from '../mcp-errors.ts';
import type { McpRequest, McpWire } from '../mcp-wire.ts';
import { McpClient } from './mcp-client.ts';
import { readToolResult } from './read-answers.ts';

const welcome = { protocolVersion: '2025-03-26' };

/** A client whose app gives these answers, by method. An `Error` fails the request; without an answer it hangs. */
function clientWith(answers: Record<string, unknown>, hint?: string) {
  const sent: JsonObject[] = [];
  const wire: McpWire = {
    send: (message, signal) =>
      new Promise((resolve, reject) => {
        sent.push(message);
        const answer = answers[message.method];
        const result = typeof answer === 'function' ? answer(message) : answer;
        signal.addEventListener('abort', () => reject(signal.reason));
        if (result instanceof McpProtocolError) resolve({ id: message.id, error: result });
        else if (result instanceof Error) reject(result);
        else if (result !== undefined) resolve({ id: message.id, result });
      }),
    deliver: async (message) => void sent.push(message),
    negotiated: vi.fn(),
    reset() {},
    hint: () => hint,
    close: async () => {},
  };
  const client = new McpClient({ clientInfo: { name: 'ostrel', version: 'dev' } });
  client.attach(wire);
  return { client, wire, sent, tell: (message: JsonObject) => client.incoming({ jsonrpc: '2.0', ...message }) };
}

const unknownMethod = new McpProtocolError(-32601, 'What?');

test.each([
  ['an older version', { initialize: { protocolVersion: '2024-11-05' } }, undefined],
  [
    'no known version',
    { initialize: { protocolVersion: '2025-01-01' } },
    'The app uses an MCP version this app does not support.',
  ],
  ['a stateless app', { initialize: { protocolVersion: '2026-07-28' }, 'server/discover': {} }, undefined],
  [
    'a newer stateless app',
    { initialize: unknownMethod, 'server/discover': new HttpStatusError(400, { rpc: { code: -32022 } }) },
    'The app uses an MCP version this app does not support.',
  ],
  [
    'a wrong address',
    { initialize: new HttpStatusError(404), 'server/discover': new McpTransportError('Gone.') },
    'The app answered with HTTP 404.',
  ],
  ['an app that broke', { initialize: new HttpStatusError(500) }, 'The app answered with HTTP 500.'],
])('opening %s', async (_, answers, failure) => {
  const { client } = clientWith(answers);
  const opening = client.open().then(
    () => undefined,
    (error) => error.message,
  );
  expect(await opening).toBe(failure);
});

test('every message to a stateless app says who speaks, and a call what it waits for', async () => {
  const { client, sent } = clientWith({ initialize: unknownMethod, 'server/discover': {}, 'tools/call': {} });
  await client.open();
  expect(await client.callTool('a', {})).toEqual({ content: [] });
  expect(sent.at(-1)?.params).toEqual({
    name: 'a',
    arguments: {},
    _meta: {
      progressToken: 3,
      'io.modelcontextprotocol/protocolVersion': '2026-07-28',
      'io.modelcontextprotocol/clientCapabilities': {},
      'io.modelcontextprotocol/clientInfo': { name: 'ostrel', version: 'dev' },
    },
  });
});

test('a silent program is explained by what it wrote', async () => {
  useFakeTimers();
  const { client } = clientWith({}, 'It spoke.');
  const opening = expect(client.open()).rejects.toMatchObject({ name: 'McpTimeout', message: 'It spoke.' });
  await vi.advanceTimersByTimeAsync(minuteMs);
  await opening;
});

test('a call that tells of its progress lasts half an hour, a silent one five minutes', async () => {
  useFakeTimers();
  const { client, sent, tell } = clientWith({ initialize: welcome });
  await client.open();
  const ends: [string, number][] = [];
  const start = performance.now();
  for (const name of ['silent', 'busy']) {
    void client.callTool(name, {}).catch((error) => ends.push([`${name}: ${error.name}`, performance.now() - start]));
  }
  for (let minute = 0; minute < 32; minute += 4) {
    await vi.advanceTimersByTimeAsync(4 * minuteMs);
    for (const progressToken of ['2', 3]) tell({ method: 'notifications/progress', params: { progressToken } });
  }
  expect(ends).toEqual([
    ['silent: McpTimeout', 5 * minuteMs],
    ['busy: McpTimeout', 30 * minuteMs],
  ]);
  expect(sent.at(-1)).toMatchObject({ params: { requestId: 3, reason: 'The request timed out.' } });
});

test('a call that is given up does not wait for a new session', async () => {
  const answers: Record<string, unknown> = { initialize: welcome, 'tools/call': new SessionExpired() };
  const { client } = clientWith(answers);
  await client.open();
  answers.initialize = undefined;
  const calls = [1, 2].map(() => client.callTool('a', {}, { signal: AbortSignal.timeout(1) }));
  for (const call of calls) await expect(call).rejects.toMatchObject({ name: 'TimeoutError' });
});

test('the app’s own questions are answered, but no flood of them', async () => {
  const { client, wire, sent, tell } = clientWith({ initialize: welcome });
  await client.open();
  for (const method of ['ping', 'roots/list']) tell({ id: method, method });
  expect(sent.slice(-2)).toMatchObject([
    { id: 'ping', result: {} },
    { id: 'roots/list', error: { code: -32601, message: 'Not supported by this client.' } },
  ]);
  wire.deliver = vi.fn(() => new Promise<void>(() => {}));
  for (let id = 0; id < 1000; id++) tell({ id, method: 'ping' });
  expect(vi.mocked(wire.deliver).mock.calls.length).toBeLessThan(30);
});

test('the list of tools keeps what agents can call, and ends', async () => {
  const tool = (name: string, fields = {}) => ({ name, inputSchema: { type: 'object' }, ...fields });
  const pages = [
    [tool('a', { title: ' A\n', annotations: { readOnlyHint: true, x: 1 } }), tool('a b'), { name: 'c' }, tool('a')],
    [tool('d', { description: 'x'.repeat(4001) }), tool('e', { inputSchema: { x: 'x'.repeat(100_000) } }), null],
  ];
  const { client } = clientWith({
    initialize: welcome,
    'tools/list': ({ params }: McpRequest) => ({ tools: pages[Number(params.cursor ?? 0)], nextCursor: '1' }),
  });
  await client.open();
  expect(await client.listTools()).toEqual([
    { ...tool('a'), title: 'A', annotations: { readOnlyHint: true } },
    { ...tool('d'), description: `${'x'.repeat(4000)}…` },
  ]);
  pages[0] = Array.from({ length: 600 }, (_, n) => tool(`t${n}`));
  expect(await client.listTools()).toHaveLength(500);
  pages[0] = undefined as never;
  await expect(client.listTools()).rejects.toMatchObject({ code: -32603 });
});

test('a result keeps the content that is known', async () => {
  const content = [
    { type: 'image', data: 'AA==', mimeType: 'image/png', extra: 1 },
    { type: 'resource_link', uri: 'a:b', name: 'N', size: 3 },
    { type: 'resource', resource: { uri: 'a:b', text: 't', blob: 1 } },
    { type: 'video' },
  ];
  const { client } = clientWith({
    initialize: welcome,
    'tools/call': { content, structuredContent: [1], isError: true },
  });
  await client.open();
  expect(await client.callTool('a', {})).toEqual({
    content: [
      { type: 'image', data: 'AA==', mimeType: 'image/png' },
      { type: 'resource_link', uri: 'a:b', name: 'N' },
      { type: 'resource', resource: { uri: 'a:b', text: 't' } },
      { type: 'text', text: '[unsupported content]' },
    ],
    structuredContent: [1],
    isError: true,
  });
});

test('an answer that is cut says so', () => {
  const content = Array.from({ length: 1003 }, () => ({ type: 'text', text: 'Invoice' }));
  const last = readToolResult({ content }).content.at(-1);
  expect(last).toMatchObject({ text: expect.stringContaining('3 more parts of this answer were left out') });
});
