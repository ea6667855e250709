import { expect, test } from 'vitest';
import { mebibyte } from '../../../../common/sizes.ts';
import { clientFor, fakeApp } from '../open-app.test-support.ts';

type Answer = [status: number, type: string, body?: string, headers?: Record<string, string>];

/** An open connection to an app that answers each tool call with the next of these. */
async function appThatAnswers(...answers: (Answer | 'breaks off')[]) {
  const { app, url } = await fakeApp();
  const client = clientFor({ url });
  await client.open();
  app.intercept = ({ verb, message }, response) => {
    if (verb !== 'GET' && message?.method !== 'tools/call') return false;
    const answer = answers.shift() ?? [500, ''];
    if (answer === 'breaks off') response.socket?.destroy();
    else response.writeHead(answer[0], { 'content-type': answer[1], ...answer[3] }).end(answer[2]);
    return true;
  };
  return { app, client };
}

const sse = 'text/event-stream';
const json = 'application/json; charset=utf-8';
const result = (id = 2, text = 'done') =>
  JSON.stringify({ jsonrpc: '2.0', id, result: { content: [{ type: 'text', text }] } });
const done = { content: [{ type: 'text', text: 'done' }] };
const event = (data: string, id?: number) => `${id ? `id: ${id}\n` : ''}retry: 1\ndata: ${data}\n\n`;

test.each<[string, (Answer | 'breaks off')[]]>([
  ['a batch that holds more', [[200, json, `[{"id":9,"result":1},{"method":"x"},${result()},${result(2, 'late')}]`]]],
  ['lines that end with a carriage return', [[200, sse, `\ufeffevent: message\rdata: ${result()}\r\r`]]],
  ['a stream without its last blank line', [[200, sse, `: hello\nevent: ping\ndata: x\n\ndata:${result()}`]]],
  [
    'streams that end early',
    [
      [200, sse, event('{}', 1)],
      [200, sse, event('')],
      [200, sse, event(result())],
    ],
  ],
  ['a network that is away for a moment', [[200, sse, event('{}', 1)], 'breaks off', [200, sse, event(result())]]],
])('a call is answered by %s', async (_, answers) => {
  const { client } = await appThatAnswers(...answers);
  expect(await client.callTool('echo', {})).toEqual(done);
});

test('an event that was cut off is asked for again', async () => {
  const { app, client } = await appThatAnswers(
    [200, sse, `${event('{}', 1)}id: 2\ndata: ${result().slice(0, 20)}`],
    [200, sse, event(result(), 2)],
  );
  expect(await client.callTool('echo', {})).toEqual(done);
  expect(app.heard.at(-1)?.headers).toMatchObject({ 'last-event-id': '1', 'mcp-protocol-version': '2025-11-25' });
});

test.each<[string, (Answer | 'breaks off')[], string, object?]>([
  ['nothing', [[202, '']], 'The app sent no answer.'],
  ['the answer to another request', [[200, json, result(7)]], 'The app sent no answer.'],
  ['half a JSON text', [[200, json, result().slice(9)]], 'The app sent an answer that could not be read.'],
  ['a web page', [[200, 'text/html', '<p>']], 'The app sent an answer that could not be read.'],
  ['a broken connection', ['breaks off'], 'The connection to the app broke.'],
  ['a stream that cannot be resumed', [[200, sse, event('{}')]], 'The app closed the connection without an answer.'],
  [
    'a stream that stays without the answer',
    Array.from({ length: 5 }, (_, n): Answer => [200, sse, event('{}', n + 1)]),
    'The app closed the connection without an answer.',
  ],
  [
    'a refusal to resume',
    [
      [200, sse, event('{}', 1)],
      [401, ''],
    ],
    'The app closed the connection without an answer.',
  ],
  ['an oversized answer', [[200, json, ' '.repeat(16 * mebibyte + 1)]], "The app's answer is too large."],
  ['an oversized event', [[200, sse, `data: ${' '.repeat(16 * mebibyte)}`]], "The app's answer is too large."],
  [
    'JSON without end',
    [[200, json, `{"id":2,"result":{"structuredContent":${'['.repeat(mebibyte)}${']'.repeat(mebibyte)}}}`]],
    'The app sent an answer that could not be read.',
  ],
  ['a gateway that gave up', [[502, '']], 'The app answered with HTTP 502.', { status: 502 }],
  [
    'a refusal of the arguments',
    [[400, json, '{"error":{"code":-32602,"data":1}}']],
    'The app answered with HTTP 400.',
    { sent: false, rpc: { code: -32602, data: 1 } },
  ],
  [
    'a plain refusal',
    [[403, '', '', { 'www-authenticate': 'Bearer' }]],
    'The app answered with HTTP 403.',
    { sent: false },
  ],
  [
    'a way to another host',
    [[307, '', '', { location: 'http://localhost:1/mcp' }]],
    'The app moved to another address.',
    { sent: false },
  ],
])('a call that meets %s fails', async (_, answers, message, facts = {}) => {
  const { client } = await appThatAnswers(...answers);
  await expect(client.callTool('echo', {})).rejects.toMatchObject({ sent: true, ...facts, message });
});

test('an endless stream of questions is cut, and its connection with it', async () => {
  const { app, client } = await appThatAnswers();
  const ping = event('{"method":"ping","id":1,"jsonrpc":"2.0"}');
  let ended = false;
  app.intercept = ({ message }, response) => {
    if (message?.method !== 'tools/call') return false;
    const write = () => {
      while (!response.destroyed && response.write(ping));
    };
    response
      .on('drain', write)
      .on('close', () => (ended = true))
      .writeHead(200, { 'content-type': sse });
    write();
    return true;
  };
  await expect(client.callTool('echo', {})).rejects.toThrow("The app's answer is too large.");
  await expect.poll(() => ended).toBe(true);
});

test('an endless body where none belongs is cut too', async () => {
  const { app, client } = await appThatAnswers();
  let ended = false;
  app.intercept = ({ message }, { socket }) => {
    if (message?.method !== 'tools/call' || !socket) return false;
    const write = () => {
      while (!socket.destroyed && socket.write(`10000\r\n${'x'.repeat(0x10000)}\r\n`));
    };
    socket.on('drain', write).on('close', () => (ended = true));
    socket.write('HTTP/1.1 205 Reset Content\r\ntransfer-encoding: chunked\r\n\r\n');
    write();
    return true;
  };
  await expect(client.callTool('echo', {})).rejects.toThrow('The app sent an answer that could not be read.');
  await expect.poll(() => ended).toBe(true);
});

test.each([
  [
    { status: 401, header: 'Basic realm="a, b", Bearer resource_metadata="https://a.example/m", scope="x y"' },
    'The app needs a sign-in.',
    { resourceMetadata: 'https://a.example/m', scope: 'x y' },
  ],
  [{ status: 401, header: 'Basic scope=z' }, 'The app needs a sign-in.', { scope: 'z' }],
  [
    { status: 403, header: 'bearer Error = "insufficient_scope" , scope="\\"w\\"" scope=late' },
    'The app needs more access.',
    { scope: '"w"', error: 'insufficient_scope' },
  ],
])('%o asks for a sign-in', async ({ status, header }, message, facts) => {
  const { client } = await appThatAnswers([status, '', '', { 'www-authenticate': header }]);
  await expect(client.callTool('echo', {})).rejects.toMatchObject({
    name: 'McpAuthRequired',
    status,
    message,
    ...facts,
  });
});
