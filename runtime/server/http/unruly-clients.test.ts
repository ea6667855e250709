import { once } from 'node:events';
import { request } from 'node:http';
import { connect as connectTo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { method } from '../../../common/methods/method.ts';
import { ask, openEventStream } from '../../../tests/support/http-client.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { admitColleague, admitOutsider, testServer, personToken as token } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';

const probe = { agent: 'open', params: method().takes('A probe.').schema } as const;
const patiently = { timeout: 20_000 };

async function bareSocket(port: number): Promise<WebSocket> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`);
  await once(socket, 'open');
  return socket;
}

test('readers that stop reading are cut off, while the others get every event, encoded once', async () => {
  const services = await testServices();
  const { port, connect, rpc } = await testServer(services);
  const [slow, ...quick] = [await connect(), await connect(), await connect()];
  await Promise.all([slow, ...quick].map((client) => client.subscribe('system')));
  const stream = await openEventStream(port, token, 'system');
  await expect.poll(() => stream.events[0], patiently).toBeDefined();
  slow.socket.pause();
  stream.response.pause();

  let [sent, encodings] = [0, 0];
  const css = 'x'.repeat(500_000);
  const counted = { css, toJSON: () => ({ css, n: ++encodings }) };
  while (services.log.problems().length < 2 && sent < 200) {
    const heard = quick.map(({ socket }) => once(socket, 'message'));
    services.bus.emit('theme.updated', counted);
    sent++;
    await Promise.all(heard);
  }

  expect(services.log.problems().sort()).toEqual(['dropping slow client connection', 'dropping slow event stream']);
  await expect.poll(() => quick.map((client) => client.heard('theme.updated').length), patiently).toEqual([sent, sent]);
  expect(rpc.size).toBe(2);
  expect(encodings).toBeLessThanOrEqual(2 * sent);
  slow.socket.resume();
  expect(await slow.closed).toEqual({ code: 4429, reason: 'too slow' });
});

test('one big reply makes no slow reader, but asking for more and more without reading does', async () => {
  const services = await testServices();
  const { registry, connect } = await testServer(services);
  const big = 'x'.repeat(20_000_000);
  registry.add('probe.big', probe, () => big);
  const client = await connect();
  await Promise.all([client.call('probe.big'), client.call('session.info')]);
  expect(services.log.problems()).toEqual([]);

  client.socket.pause();
  for (let id = 100; id < 120; id++) client.socket.send(JSON.stringify({ id, method: 'probe.big' }));
  await expect.poll(() => services.log.problems(), patiently).toEqual(['dropping slow client connection']);
  expect(services.log.entries.at(-1)?.fields?.buffered).toBeLessThan(130_000_000);
});

test('a flood takes turns with other clients, and only 64 of its calls wait at once', async () => {
  const { registry, connect } = await testServer(await testServices());
  let handled = 0;
  let release = (_: unknown) => {};
  const held = new Promise((resolve) => (release = resolve));
  registry.add('probe.count', probe, () => ++handled);
  registry.add('probe.wait', probe, () => held);
  const [flooder, other] = [await connect(), await connect()];
  await other.call('probe.count');

  const flood = Array.from({ length: 3000 }, () => flooder.call('probe.count'));
  expect(await other.call('probe.count')).toBeLessThan(100);
  await Promise.all(flood);

  const waiting = Array.from({ length: 64 }, () => flooder.call('probe.wait'));
  await expect(flooder.call('probe.wait')).rejects.toMatchObject({
    message: 'Too many requests at once.',
    retryAfterMs: 1000,
  });
  await other.call('probe.count');
  release('done');
  expect(await Promise.all(waiting)).toEqual(Array(64).fill('done'));
});

test('a caller gets 600 bearer requests a minute, and requests without a token use up none of them', async () => {
  const services = await testServices();
  const { port } = await testServer(services);
  const asking = { token, body: '{"method":"todos.speechLanguage"}' };
  for (let n = 0; n < 600; n++) await ask(port, '/events');
  expect((await ask(port, '/events')).status).toBe(429);
  for (let n = 0; n < 600; n++) expect((await ask(port, '/rpc', asking)).status).toBe(200);
  expect(await ask(port, '/rpc', asking)).toMatchObject({
    status: 429,
    headers: { 'retry-after': '60' },
    json: {
      id: 0,
      error: { code: 'rate_limited', message: 'Too many requests. Try again in a minute.', retryAfterMs: 60_000 },
    },
  });
  services.clock.advance(60_000);
  expect((await ask(port, '/rpc', asking)).status).toBe(200);
});

test('a client that vanishes in the middle of a call aborts it and leaves nothing behind', async () => {
  const services = await testServices();
  const { registry, connect, port, rpc } = await testServer(services);
  const signals: AbortSignal[] = [];
  registry.add('probe.wait', probe, (_, { signal }) => signals.push(signal) && once(signal, 'abort'));
  const post = (headers = {}) =>
    request({
      host: '127.0.0.1',
      port,
      path: '/rpc',
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, ...headers },
    }).on('error', () => {});
  const [whole, half] = [post().end('{"method":"probe.wait"}'), post({ 'content-length': 100 })];
  half.write('{"method"');
  const socket = await connect();
  socket.call('probe.wait').catch(() => {});
  const stream = await openEventStream(port, token, 'chats');
  await expect.poll(() => [signals.length, rpc.size], patiently).toEqual([2, 3]);

  for (const client of [whole, half, stream.response]) client.destroy();
  socket.close();

  await expect.poll(() => rpc.size, patiently).toBe(0);
  await nextTurn();
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true]);
  expect(services.log.problems()).toEqual([]);
});

test('pipelined requests are served in turn, so those that never got theirs keep nothing', async () => {
  const { port, rpc } = await testServer(await testServices());
  const pipeline = (...paths: string[]) => {
    const socket = connectTo(port, '127.0.0.1').on('error', () => {});
    const head = `HTTP/1.1\r\nHost: localhost\r\nAuthorization: Bearer ${token}\r\n\r\n`;
    let received = '';
    socket.on('data', (text) => (received += text)).write(paths.map((path) => `GET ${path} ${head}`).join(''));
    return { socket, statuses: () => received.match(/(?<=HTTP\/1.1 )\d+/g) };
  };
  const stream = '/events?topics=chats';

  const { socket, statuses } = pipeline('/missing.png', '/rpc', stream, stream);
  await expect.poll(statuses, patiently).toEqual(['404', '405', '200']);
  socket.destroy();
  const flood = pipeline(...Array(100).fill(stream));
  await expect.poll(() => [flood.socket.closed, rpc.size], patiently).toEqual([true, 0]);
});

test('a socket that says no hello is closed, and a binary or over-long one is none', async () => {
  const services = await testServices();
  const [code] = await once(await bareSocket((await testServer(services, { helloTimeoutMs: 20 })).port), 'close');
  expect(code).toBe(4408);
  const { port } = await testServer(services);
  for (const hello of [Buffer.from(JSON.stringify({ token })), JSON.stringify({ token, pad: 'x'.repeat(9000) })]) {
    const socket = await bareSocket(port);
    socket.send(hello);
    expect((await once(socket, 'close'))[0]).toBe(4400);
  }
});

test('sockets and streams have a limited number of places', async () => {
  const { services, mara, chat } = await testCompany();
  const { port, connect } = await testServer(services, { helloTimeoutMs: 60_000 });
  const outsider = admitOutsider(services, chat([mara])).token;
  const proven = async (given = token) => (await connect(given)).subscribe();
  const streamStatus = async (given = token) => (await openEventStream(port, given, 'chats')).response.statusCode;

  for (let n = 0; n < 2; n++) await Promise.all([proven(outsider), streamStatus(outsider)]);
  expect(await (await connect(outsider)).closed).toEqual({ code: 1013, reason: 'too many connections' });
  expect(await streamStatus(outsider)).toBe(503);
  for (let n = 0; n < 16; n++) expect(await streamStatus()).toBe(200);
  expect(await streamStatus()).toBe(503);

  const silent = [];
  for (let n = 0; n < 16; n++) silent.push(await bareSocket(port));
  await Promise.all([once(silent[0]!, 'close'), proven()]);
  for (let n = 1; n < 64; n++) await proven();
  expect(await (await connect()).closed).toEqual({ code: 1013, reason: 'too many connections' });
});

test('a colleague’s connections take no place of the owner’s', async () => {
  const { services } = await testCompany();
  const { port, connect } = await testServer(services);
  const anns = admitColleague(services, 'Ann').token;
  const sockets = Array.from({ length: 70 }, () => connect(anns));
  for (const socket of sockets) (await socket).call('session.info').catch(() => {});
  for (let n = 0; n < 20; n++) await openEventStream(port, anns, 'chats');
  expect(await (await connect()).call('session.info')).toMatchObject({ kind: 'owner' });
  expect((await openEventStream(port, token, 'chats')).response.statusCode).toBe(200);
});

test('a frame or body with millions of values is not read', async () => {
  const { services } = await testCompany();
  const { port, connect } = await testServer(services);
  const many = `[${'{},'.repeat(1_300_000)}{}]`;
  // Whoever asks: the token of an engine's call is looked at with its body.
  expect((await ask(port, '/mcp', { body: many })).status).toBe(413);
  expect((await ask(port, '/rpc', { token, body: many })).status).toBe(413);
  const member = await connect(admitColleague(services, 'Ann').token);
  await member.call('session.info');
  member.socket.send(`{"id":9,"method":"session.info","params":${many}}`);
  expect((await member.closed).code).toBe(1009);
});
