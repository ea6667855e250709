import { expect, test, vi } from 'vitest';
import { method } from '../../../common/methods/method.ts';
import type { CallerScope, RpcFrame } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { callers } from '../../../tests/support/call-method.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { openWorkList } from '../../rpc/agents/open-work-list.ts';
import { buildRpcRegistry } from '../../rpc/registrars.ts';
import { BaseConnection } from './rpc-connection.ts';
import type { RpcExtras } from './rpc-extras.ts';
import { RpcHub } from './rpc-hub.ts';

vi.mock('../../rpc/agents/open-work-list.ts');

class Port extends BaseConnection {
  readonly frames: RpcFrame[] = [];

  send(frame: RpcFrame): void {
    this.frames.push(frame);
  }

  close(): void {
    this.ended();
  }

  /** Everything sent in answer to the request. */
  async ask(method: string, params?: unknown): Promise<RpcFrame[]> {
    this.deliver(Buffer.from(JSON.stringify({ id: 1, method, params })));
    await new Promise(setImmediate);
    return this.frames.splice(0);
  }
}

async function hub() {
  vi.mocked(openWorkList).mockReturnValue([]);
  const runs = { get: (id: string) => (id === 'run_old' ? ({ agentId: 'a' } as never) : undefined) };
  const services = await testServices({ runs });
  const registry = buildRpcRegistry();
  const rpc = new RpcHub(services, {} as RpcExtras, registry);
  const attach = (scope: CallerScope = callers.window) => {
    const port = new Port();
    rpc.attach(port, scope);
    return port;
  };
  const emit = (event: string, data: object) => services.bus.emit(event as never, data as never);
  return { services, rpc, registry, attach, emit };
}

const ok = { id: 1, result: { ok: true } };

test("a phone that subscribes is told the updater's last state, once, and the window is not", async () => {
  const { attach, emit } = await hub();
  emit('update.state', { status: 'downloaded' });
  const [phone, topics] = [attach(callers.lanPhone), ['system']];
  expect(await phone.ask('events.subscribe', { topics })).toEqual([
    ok,
    { event: 'update.state', data: { status: 'downloaded' } },
  ]);
  expect(await phone.ask('events.subscribe', { topics })).toEqual([ok]);
  expect(await attach().ask('events.subscribe', { topics })).toEqual([ok]);
});

test('open work comes with the subscription, with each activity, and shortly after it changed', async () => {
  const { attach, emit } = await hub();
  const port = attach();
  const open = [{ agentId: 'a', open: 1 }];
  const activity = (active: object[], left: object[]) => ({ event: 'agent.activity', data: { active, open: left } });
  vi.mocked(openWorkList).mockReturnValue(open);
  expect(await port.ask('events.subscribe', { topics: ['org'] })).toEqual([ok, activity([], open)]);

  useFakeTimers();
  for (const agentId of ['b', 'c', 'd']) emit('agent.activity', { active: [{ agentId }] });
  vi.advanceTimersByTime(300);
  expect(port.frames.splice(0)).toEqual(['b', 'd'].map((agentId) => activity([{ agentId, chats: [] }], open)));

  vi.mocked(openWorkList).mockReturnValue([]);
  for (const id of ['t1', 't2']) emit('task.upserted', { id });
  vi.advanceTimersByTime(299);
  expect(port.frames).toEqual([]);
  vi.advanceTimersByTime(1000);
  expect(port.frames).toEqual([activity([], [])]);

  // The list last sent to a client that has left says nothing about what the next one knows.
  vi.mocked(openWorkList).mockReturnValue(open);
  emit('agent.activity', { active: [] });
  port.close();
  vi.useRealTimers();
  vi.mocked(openWorkList).mockReturnValue([]);
  const next = attach();
  await next.ask('events.subscribe', { topics: ['org'] });
  vi.mocked(openWorkList).mockReturnValue(open);
  emit('task.upserted', { id: 't1' });
  await expect.poll(() => next.frames, { timeout: 10_000 }).toEqual([activity([], open)]);
});

test("a run's items go to those who follow its agent", async () => {
  const { attach, emit } = await hub();
  const port = attach();
  await port.ask('events.subscribe', { topics: ['runs:a', 'org'] });
  emit('run.upserted', { id: 'run_new', agentId: 'a' });
  emit('run.upserted', { id: 'run_other', agentId: 'b' });
  for (const runId of ['run_new', 'run_other', 'run_old', 'run_none']) emit('run.item', { runId });
  expect(port.frames).toMatchObject([
    { data: { id: 'run_new' } },
    { data: { runId: 'run_new' } },
    { data: { runId: 'run_old' } },
  ]);
});

test('a handler may answer early, and only a failing send ends a connection', async () => {
  const { rpc, registry, attach, emit } = await hub();
  registry.add('probe.early', { agent: 'open', params: method().takes('A probe.').schema }, (_, { replyNow }) => {
    replyNow?.();
    throw new Error('too late');
  });
  const [broken, sound] = [attach(), attach()];
  expect(await sound.ask('probe.early')).toEqual([{ id: 1, result: null }]);
  await expect(rpc.call('probe.early', {}, callers.window)).rejects.toMatchObject({
    name: 'OstrelError',
    code: 'internal',
  });

  for (const port of [broken, sound]) await port.ask('events.subscribe', { topics: ['tasks'] });
  broken.send = () => expect.unreachable();
  emit('task.removed', { id: 't' });
  expect([broken.closed, sound.frames.length, rpc.size]).toEqual([true, 1, 1]);
});

test("a page that an agent wrote has a script's rights on the window's connection, and hears what one may", async () => {
  const { attach, emit } = await hub();
  const port = attach();
  const ask = async (method: string, params?: object) => {
    port.deliver({ id: 1, method, params, page: true });
    await vi.waitFor(() => expect(port.frames).not.toEqual([]));
    return port.frames.splice(0)[0];
  };
  expect(await ask('settings.update', { security: { mode: 'trust' } })).toMatchObject({ error: { code: 'forbidden' } });
  expect(await ask('events.subscribe', { topics: ['tasks', 'providers'] })).toEqual(ok);
  emit('task.removed', { id: 't' });
  emit('usage.updated', {});
  expect(port.frames.splice(0)).toEqual([{ event: 'task.removed', data: { id: 't' }, page: true }]);

  const phone = attach(callers.phone);
  phone.deliver({ id: 1, method: 'tasks.list', page: true });
  expect(phone.frames).toMatchObject([{ error: { code: 'forbidden' } }]);
  port.close();
  emit('task.removed', { id: 't' });
  expect(port.frames).toEqual([]);
});

test('what the devices of one colleague have waiting here is bounded together, and leaves others their room', async () => {
  const { registry, attach } = await hub();
  const ends: (() => void)[] = [];
  const params = method().takes('A probe.').schema;
  registry.add(
    'probe.wait',
    { agent: 'open', colleague: 'member', params },
    () => new Promise<void>((end) => ends.push(end)),
  );
  const ann = callers.colleague('per_ann00000');
  const ports = [attach(ann), attach({ ...ann, deviceId: 'dev_another' })];
  const ask = (port: Port) => port.deliver({ id: 1, method: 'probe.wait', more: ['A'.repeat(6 * mebibyte)] });
  for (const port of [...ports, ...ports, ...ports]) ask(port);
  await vi.waitFor(() => expect(ends).toHaveLength(5));
  expect(ports.flatMap(({ frames }) => frames)).toMatchObject([{ error: { code: 'rate_limited' } }]);
  ask(attach(callers.phone));
  for (const end of ends.splice(0)) end();
  await vi.waitFor(() => expect(ports.flatMap(({ frames }) => frames)).toHaveLength(6));
  for (const port of ports) ask(port);
  await vi.waitFor(() => expect(ends).toHaveLength(2));
});

test('a colleague whose requests take long leaves others as much time, and gets all of their answers in order', async () => {
  const { registry, attach } = await hub();
  const begun: unknown[] = [];
  const params = method().takes('A probe.').schema;
  registry.add('probe.slow', { agent: 'open', colleague: 'member', params }, () => {
    begun.push(begun.length);
    for (const end = performance.now() + 30; performance.now() < end; );
  });
  const port = attach(callers.colleague('per_ann00000'));
  for (const id of [1, 2, 3]) port.deliver({ id, method: 'probe.slow' });
  expect(begun).toHaveLength(1);
  await vi.waitFor(() => expect(port.frames).toMatchObject([{ id: 1 }, { id: 2 }, { id: 3 }]));
});
