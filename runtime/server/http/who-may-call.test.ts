import { AsyncResource } from 'node:async_hooks';
import { describe, expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { method } from '../../../common/methods/method.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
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
import { agentProof } from '../../security/agent-proof.ts';
import { callerScopeNow } from '../../visibility/caller.ts';
import type { RpcRule } from '../rpc/rpc-rule.ts';
import { portsFromElsewhere } from './elsewhere.test-support.ts';

async function everybody() {
  const { services, mara, chat } = await testCompany();
  services.settings.update({ pwa: { bind: 'lan' }, security: { mode: 'secure' } });
  const server = await testServer(services);
  const { lan, tailnet } = await portsFromElsewhere(server.port);
  const [own, other] = [chat([mara]), chat([mara])];
  const phone = pairPhone(services);
  const max = admitColleague(services, 'Max');
  services.chats.setMembers(own, { add: [max.personId] }, humanId);
  const callers = {
    person: { token: personToken, port: server.port },
    script: { token: launchToken, port: server.port },
    phone: { token: phone, port: tailnet },
    lanPhone: { token: phone, port: lan },
    member: { token: max.token, port: lan },
    ceo: { token: admitColleague(services, 'Eva', 'ceo').token, port: tailnet },
    outsider: { token: admitOutsider(services, own).token, port: tailnet },
  };
  return { services, mara, own, other, callers, lan, tailnet, ...server };
}

const rules: Record<string, Omit<RpcRule, 'params'>> = {
  open: { agent: 'open' },
  script: { agent: 'setup', script: true },
  secure: { agent: 'open', secure: true },
  member: { agent: 'open', colleague: 'member', secure: true },
  ceo: { agent: 'open', colleague: 'ceo' },
  external: { agent: 'open', external: true },
  own: { agent: 'person' },
  ownInSecure: { agent: 'person-secure' },
  switchOn: { agent: 'team' },
  switchAsks: { agent: 'setup' },
};

const refusals = {
  no: /^This device is not allowed to do that\.$/,
  https: /^Open the HTTPS address to do this\.$/,
  own: /is the person's own step: the app takes it only from/,
  nobody: /is closed on this PC for a call that names no agent/,
  asks: /The person declined "ot probe\./,
  broken: /^Something went wrong\. It was logged\.$/,
};

// "ok" is the main handler, "mine" the variant for that kind of caller.
const table = `
              person  script  phone  lanPhone  member  ceo   outsider  agent
  open        ok      nobody  ok     ok        no      no    no        ok
  script      ok      ok      ok     ok        no      no    no        asks
  secure      ok      nobody  ok     https     no      no    no        ok
  member      ok      nobody  ok     https     https   ok    no        ok
  ceo         ok      nobody  ok     ok        no      ok    no        ok
  external    ok      nobody  ok     ok        no      no    ok        ok
  own         ok      own     ok     ok        no      no    no        own
  ownInSecure ok      own     ok     ok        no      no    no        own
  switchOn    ok      nobody  ok     ok        no      no    no        ok
  switchAsks  ok      nobody  ok     ok        no      no    no        asks
  variants    ok      nobody  ok     https     https   mine  mine      ok
  colleagues  broken  broken  no     no        mine    mine  no        broken`;

test('every kind of caller meets every rule, over HTTP and WebSocket alike', async () => {
  const { services, registry, callers, connect, mara } = await everybody();
  const declineAll = () => {
    for (const { id } of services.security.requests()) services.security.answer(id, 'decline');
  };
  // Outside the agent's call, whose caller could not answer.
  services.bus.on(
    'task.upserted',
    AsyncResource.bind(() => void setImmediate(declineAll)),
  );
  const params = method().takes('A probe.').schema;
  for (const [name, rule] of Object.entries(rules)) registry.add(`probe.${name}`, { ...rule, params }, () => 'ok');
  registry.addColleague('probe.variants', () => 'mine');
  registry.add('probe.variants', { agent: 'open', secure: true, params }, () => 'ok');
  registry.addExternal('probe.variants', () => 'mine');
  registry.addColleague('probe.colleagues', () => 'mine');
  const word = (message = '') => Object.entries(refusals).find(([, text]) => text.test(message))?.[0] ?? message;
  const [names, ...rows] = table
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/ +/));

  for (const [column, name] of names!.entries()) {
    const caller = Object.entries(callers).find(([known]) => known === name)?.[1];
    const socket = await (caller
      ? connect(caller.token, {}, caller.port)
      : connect(launchToken, { agent: mara, proof: agentProof(mara, 'run_1') }));
    for (const [rule, ...expected] of rows) {
      const method = `probe.${rule}`;
      expect(await socket.call(method).catch((error) => word(error.message)), `${name}, ${rule}`).toBe(
        expected[column],
      );
      if (!caller) continue;
      const { json } = await ask(caller.port, '/rpc', { token: caller.token, body: JSON.stringify({ method }) });
      expect(json.result ?? word(json.error?.message), `${name}, ${rule}, over HTTP`).toBe(expected[column]);
    }
  }
});

test('every kind of caller hears only its own events, over streams and WebSocket alike', async () => {
  const { services, callers, connect, own, other } = await everybody();
  const emit = (event: string, data: JsonObject) => services.bus.emit(event as never, data as never);
  const topics = ['tasks', 'system', 'providers', 'browser:a', `chat:${own}`, `chat:${other}`];
  const line = services.chats.send({ conversationId: own, authorId: 'human', body: 'Hello', deliver: false });
  const events: [mark: string, event: string, data?: JsonObject][] = [
    ['task', 'task.removed'],
    ['internal', 'phoneUse.request'],
    ['look', 'theme.updated'],
    ['device', 'device.upserted'],
    ['account', 'account.upserted'],
    ['frame', 'browser.frame', { agentId: 'a' }],
    ['sign-in', 'browser.frame', { agentId: 'a', held: true }],
    ['pointer', 'pointers.changed'],
    ['typing', 'message.updated', { ...line, state: 'streaming' }],
    ['line', 'message.updated', line],
    ['elsewhere', 'message.updated', { ...line, conversationId: other }],
    ['notes', 'notes.updated', line],
    ['unasked', 'space.upserted'],
    ['end', 'message.removed', line],
  ];
  const all = 'task look device account frame sign-in pointer typing line elsewhere notes end';
  const expected = {
    person: all,
    script: 'task typing line elsewhere notes end',
    phone: all,
    lanPhone: 'task look typing line elsewhere notes end',
    member: 'task typing line notes end',
    ceo: 'task typing line elsewhere notes end',
    outsider: 'line end',
  };

  for (const [name, { token, port }] of Object.entries(callers)) {
    const socket = await connect(token, {}, port);
    await socket.subscribe(...topics);
    const stream = await openEventStream(port, token, topics.join());
    await expect.poll(() => stream.events[0], { timeout: 10_000 }).toEqual({ event: 'ready', data: { topics } });
    for (const [mark, event, data] of events) emit(event, { ...data, mark, body: mark });
    for (const heard of [socket.events, stream.events]) {
      // Only marked events count: the runtime sends some of its own, as when its watcher sees the new "agents" folder.
      // Of a line, a colleague and an outsider get the fields that are known.
      const known = events.map(([mark]) => mark);
      const markOf = ({ mark, body }: JsonObject) => mark ?? known.find((one) => one === body) ?? [];
      const marks = () => heard.flatMap(({ data }) => markOf(data as JsonObject)).join(' ');
      await expect.poll(marks, { message: name, timeout: 10_000 }).toBe(expected[name as keyof typeof expected]);
    }
  }
  expect(services.log.problems()).toEqual([]);
});

test('what the owner says to one agent alone, others do not overhear', async () => {
  const { services, mara, connect } = await everybody();
  const ben = services.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: mara });
  const listeners = await Promise.all(
    [mara, ben, undefined].map((agent) => connect(launchToken, agent && { agent, proof: agentProof(agent, 'run_1') })),
  );
  const topics = ['chats', 'tasks', 'system', `chat:${conversationId}`, `runs:${mara}`];
  for (const listener of listeners) await listener.subscribe(...topics);
  services.chats.send({ conversationId, authorId: humanId, body: 'The alarm code is 4711' });
  const run = services.runs.start({ agentId: mara, trigger: 'message', conversationId });
  services.runs.item(run.id, { kind: 'note', data: { text: 'The alarm code is 4711' } });
  services.bus.emit('notify', { kind: 'reply', title: 'Mara', body: 'Code 4711', conversationId, toast: true });
  services.bus.emit('task.removed', { id: 'last' });
  for (const { events } of listeners)
    await expect.poll(() => events.at(-1), { timeout: 10_000 }).toMatchObject({ data: { id: 'last' } });
  expect(listeners.map(({ events }) => JSON.stringify(events).includes('4711'))).toEqual([true, false, false]);
});

describe('tokens', () => {
  test('count only from where they may be used', async () => {
    const { services, callers, port, lan, tailnet, connect } = await everybody();
    const urls = ['https://pc.example.org', 'http://plain.example.org'];
    services.bus.emit('pwa.updated', { enabled: true, urls, secure: true, devices: [], pushReady: false });
    const body = '{"method":"events.unsubscribe","params":{"topics":[]}}';
    const proxies = [
      { 'x-forwarded-for': '1.2.3.4' },
      { 'x-forwarded-host': 'x' },
      { forwarded: '' },
      { 'tailscale-user-login': 'x' },
      { host: 'pc.tail1.ts.net' },
      { host: 'pc.example.org' },
    ];
    for (const token of [personToken, launchToken]) {
      for (const headers of proxies) expect((await ask(port, '/rpc', { token, headers, body })).status).toBe(401);
      for (const via of [lan, tailnet]) {
        expect((await ask(via, '/rpc', { token, body })).status).toBe(401);
        expect((await ask(via, '/events?topics=chats', { token })).status).toBe(401);
        expect(await (await connect(token, { client: 'pwa' }, via)).closed).toEqual({
          code: 4401,
          reason: 'unauthorized',
        });
      }
    }
    expect((await ask(lan, '/rpc', { token: callers.outsider.token, body })).status).toBe(401);
    expect((await ask(port, '/rpc', { token: callers.phone.token, headers: proxies[5], body })).status).toBe(200);
  });

  test('the caller is known below a handler, and no longer to work that the call leaves behind', async () => {
    const { registry, connect } = await everybody();
    let later: Promise<unknown> | undefined;
    registry.add('probe.caller', { agent: 'open', params: method().takes('A probe.').schema }, async () => {
      await Promise.resolve();
      later = new Promise((resolve) => setTimeout(() => resolve(callerScopeNow())));
      return callerScopeNow();
    });
    expect(await (await connect()).call('probe.caller')).toEqual({ kind: 'owner', person: true });
    expect(await later).toBeUndefined();
  });
});
