import { once } from 'node:events';
import { request } from 'node:http';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { ask, openEventStream } from '../../../tests/support/http-client.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import {
  admitColleague,
  admitOutsider,
  launchToken,
  pairPhone,
  personToken,
  testServer,
} from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { agentProof } from '../../security/agent-proof.ts';
import { portsFromElsewhere } from './elsewhere.test-support.ts';

const body = '{"method":"session.info"}';
const ready = (stream: { events: unknown[] }) => expect.poll(() => stream.events[0], { timeout: 10_000 }).toBeDefined();

test('a hello that proves nobody closes the socket with its own code', async () => {
  const { services, mara, theo, chat } = await testCompany();
  const { connect } = await testServer(services);
  const outsider = admitOutsider(services, chat([mara])).token;
  services.agents.archive(theo);
  const hellos: [token: string, hello: object, code: number, reason: string][] = [
    ['', {}, 4400, 'expected hello'],
    ['x'.repeat(513), {}, 4400, 'expected hello'],
    [personToken, { protocol: 2 }, 4400, 'unsupported protocol'],
    [launchToken, { agent: 'a b' }, 4400, 'expected hello'],
    ['wrong', {}, 4401, 'unauthorized'],
    ['wrong', { client: 'pwa' }, 4404, 'unknown here'],
    [outsider, { client: 'pwa' }, 4401, 'unauthorized'],
    [personToken, { agent: mara, proof: agentProof(mara, 'run_1') }, 4400, 'agent only with the owner token'],
    [pairPhone(services), { agent: mara, proof: agentProof(mara, 'run_1') }, 4400, 'agent only with the owner token'],
    [launchToken, { agent: mara }, 4403, 'agent without its proof'],
    [launchToken, { agent: mara, proof: agentProof(theo, 'run_1') }, 4403, 'agent without its proof'],
    [launchToken, { agent: theo, proof: agentProof(theo, 'run_1') }, 4403, 'agent gone'],
  ];
  for (const [token, hello, code, reason] of hellos) {
    expect(await (await connect(token, hello)).closed).toEqual({ code, reason });
  }
  expect(services.log.problems()).toEqual([]);
});

test('a revoked phone loses its socket, its stream and a call it had begun at once, and is told why', async () => {
  const services = await testServices();
  const { port, connect } = await testServer(services);
  const token = pairPhone(services);
  const [socket, other] = [await connect(token), await connect(pairPhone(services, 'dev_phone002'))];
  const stream = await openEventStream(port, token, 'system');
  const headers = { authorization: `Bearer ${token}`, expect: '100-continue' };
  const heldBack = request({ host: '127.0.0.1', port, path: '/rpc', method: 'POST', headers });
  await Promise.all([once(heldBack, 'continue'), socket.subscribe('system'), ready(stream)]);

  services.bus.emit('device.upserted', services.pcs.store.patch('dev_phone001', { status: 'revoked', revokedAt: 1 })!);

  expect(await socket.closed).toEqual({ code: 4403, reason: 'revoked' });
  await stream.closed;
  expect([...socket.events, ...stream.events].filter(({ event }) => event === 'device.upserted')).toEqual([]);
  expect((await once(heldBack.end(body), 'response'))[0].statusCode).toBe(403);
  expect(await ask(port, '/rpc', { token, body })).toMatchObject({
    status: 403,
    json: { error: { message: 'This token was revoked.' } },
  });
  expect(await (await connect(token, { client: 'pwa' })).closed).toEqual({ code: 4403, reason: 'revoked' });
  expect(await other.call('session.info')).toMatchObject({ kind: 'device' });
});

test("a colleague's connection ends with a change of their rights or their access, not of their name", async () => {
  const { services } = await testCompany();
  const { port, connect } = await testServer(services);
  const { personId: id, token } = admitColleague(services, 'Eva', 'ceo');
  const asCeo = await connect(token);
  await asCeo.call('session.info');
  services.people.save({ id, name: 'Eve' });
  expect(await asCeo.call('session.info')).toMatchObject({ person: { name: 'Eve', role: 'ceo' } });

  services.people.save({ id, role: 'member' });
  expect(await asCeo.closed).toEqual({ code: 1000, reason: 'bye' });

  const asMember = await connect(token);
  await asMember.call('session.info');
  services.people.revoke(id);
  await asMember.closed;
  expect((await ask(port, '/rpc', { token, body })).status).toBe(403);
});

test('an outside agent reads lines with their facts and without their run, until it is removed', async () => {
  const { services, mara, chat, say } = await testCompany();
  const { port, connect } = await testServer(services);
  const chatId = chat([mara]);
  const { token, memberId } = admitOutsider(services, chatId);
  const other = await connect(admitOutsider(services, chatId, { name: 'Other' }).token);
  const socket = await connect(token);
  const stream = await openEventStream(port, token, `chat:${chatId}`);
  await Promise.all([socket.subscribe(`chat:${chatId}`), other.subscribe(`chat:${chatId}`), ready(stream)]);

  say(chatId, '@Bot hello', { authorId: mara, runId: 'run_secret00', meta: { readThere: 'run_secret00' } });

  for (const events of [socket.events, stream.events]) {
    await expect
      .poll(() => events.at(-1), { timeout: 10_000 })
      .toMatchObject({ event: 'external.mention', data: { memberId } });
    expect(events.at(-2)?.data).toMatchObject({
      author: { id: mara, kind: 'agent', name: 'Mara' },
      chat: { id: chatId, title: 'Launch' },
      level: 'normal',
    });
    expect(JSON.stringify(events)).not.toContain('run_secret00');
  }
  await other.subscribe();
  expect(other.events.map(({ event }) => event)).toEqual(['message.created']);

  services.chats.setMembers(chatId, { remove: [memberId] }, humanId);
  expect(await socket.closed).toEqual({ code: 4403, reason: 'removed' });
  await stream.closed;
  expect((await ask(port, '/events?topics=chats', { token })).status).toBe(403);
  await other.subscribe();
  services.chats.remove(chatId);
  expect(await other.closed).toEqual({ code: 4403, reason: 'removed' });
});

test('a sender that may only send gets no stream', async () => {
  const { services, mara, chat } = await testCompany();
  const { port } = await testServer(services);
  const chatId = chat([mara]);
  const stream = await openEventStream(
    port,
    admitOutsider(services, chatId, { sendOnly: true }).token,
    `chat:${chatId}`,
  );
  await stream.closed;
  expect(stream.events).toMatchObject([
    { event: 'error', data: { code: 'forbidden', details: { reason: 'send_only' } } },
  ]);
});

test('narrowing the bind setting drops who is outside it, and the port stays', async () => {
  const services = await testServices();
  services.settings.update({ pwa: { bind: 'lan' } });
  // Two names of loopback stand for the two hosts.
  const bind = () => ({
    host: services.settings.get().pwa.bind === 'localhost' ? '127.0.0.1' : '::ffff:127.0.0.1',
    port: 0,
  });
  const { port, connect, http } = await testServer(services, { bind });
  const { lan, tailnet } = await portsFromElsewhere(port);
  const token = pairPhone(services);
  const [onLan, onTailnet, here] = [await connect(token, {}, lan), await connect(token, {}, tailnet), await connect()];
  const stream = await openEventStream(lan, token, 'chats');

  services.settings.update({ pwa: { bind: 'tailscale' } });
  expect(await onLan.closed).toEqual({ code: 1001, reason: 'access limited to the tailnet' });
  await stream.closed;
  expect((await ask(lan, '/')).json.error?.message).toBe('This PC accepts phones only over its tailnet.');
  await onTailnet.call('session.info');

  services.settings.update({ pwa: { bind: 'localhost' } });
  expect(await onTailnet.closed).toEqual({ code: 1001, reason: 'access limited to this computer' });
  expect(services.log.entries).toContainEqual({
    level: 'info',
    message: 'http server rebound',
    fields: { host: '127.0.0.1', port },
  });
  expect((await ask(tailnet, '/rpc', { token, body })).status).toBe(403);
  expect((await ask(port, '/rpc', { token, body })).status).toBe(200);
  await here.call('session.info');

  await http.close();
  expect(await here.closed).toEqual({ code: 1001, reason: 'server closing' });
  await expect(ask(port, '/')).rejects.toThrow('ECONNREFUSED');
});

test('a busy port gives way to another, which the next start takes again', async () => {
  const services = await testServices();
  const occupant = await testServer(services);
  const bind = () => ({ host: '127.0.0.1', port: occupant.port });
  const first = await testServer(services, { bind });
  expect(services.log.problems()).toEqual(['configured port busy; using another port']);
  await first.http.close();
  expect((await testServer(services, { bind })).port).toBe(first.port);
});
