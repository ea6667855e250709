import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RpcRequest } from '../../../../common/rpc.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { RpcClient } from './rpc-client.ts';

beforeEach(() => useFakeTimers());

function startClient() {
  const client = new RpcClient();
  const runtime = { up: true, requests: [] as RpcRequest[], drop: () => {} };
  void client.start(async () => {
    if (!runtime.up) throw new Error('down');
    const closed = new Promise<void>((resolve) => (runtime.drop = resolve));
    return { closed, send: (request) => void runtime.requests.push(request) };
  });
  return { client, runtime };
}

test('a topic is asked for once, held until its last holder lets go, and asked for first on every new link', async () => {
  const { client, runtime } = startClient();
  const heard = () => runtime.requests.splice(0).map(({ method, params }) => [method, params]);
  await vi.advanceTimersByTimeAsync(0);
  client.subscribe(['chat:a', 'chat:b']);
  client.subscribe(['chat:a']);
  client.unsubscribe(['chat:a', 'chat:b']);
  expect(heard()).toEqual([
    ['events.subscribe', { topics: ['chat:a', 'chat:b'] }],
    ['events.unsubscribe', { topics: ['chat:b'] }],
  ]);

  runtime.drop();
  await vi.advanceTimersByTimeAsync(0);
  const many = Array.from({ length: 70 }, (_, n) => `chat:${n}`);
  client.subscribe(many);
  void client.call('ui.state');
  await vi.advanceTimersByTimeAsync(500);
  expect(heard()).toEqual([
    ['events.subscribe', { topics: ['chat:a', ...many.slice(0, 39)] }],
    ['events.subscribe', { topics: many.slice(39) }],
    ['ui.state', undefined],
  ]);
});

test('a loss fails what was sent; what waits for a link fails after 8 s and is never sent late', async () => {
  const { client, runtime } = startClient();
  const failures: string[] = [];
  await vi.advanceTimersByTimeAsync(0);
  client.call('ui.state').catch(({ code }) => failures.push(`sent ${code}`));
  runtime.up = false;
  runtime.drop();
  await vi.advanceTimersByTimeAsync(0);
  client.call('chats.list').catch(({ code }) => failures.push(`queued ${code}`));
  await vi.advanceTimersByTimeAsync(7999);
  expect(failures).toEqual(['sent unavailable']);
  await vi.advanceTimersByTimeAsync(1);
  expect(failures).toEqual(['sent unavailable', 'queued unavailable']);

  // What is pressed by now is told at once, unless the device has just woken.
  client.isPress = (method) => method === 'chats.create';
  const press = () =>
    client.call('chats.create', { agentIds: [] }).catch(({ code }) => failures.push(`pressed ${code}`));
  void press();
  await vi.advanceTimersByTimeAsync(0);
  client.wake();
  void press();
  await vi.advanceTimersByTimeAsync(7999);
  expect(failures.slice(2)).toEqual(['pressed unavailable']);
  await vi.advanceTimersByTimeAsync(1);
  expect(failures).toHaveLength(4);

  runtime.up = true;
  client.wake();
  await vi.advanceTimersByTimeAsync(0);
  expect(client.status.value).toBe('open');
  expect(runtime.requests.map(({ method }) => method)).toEqual(['ui.state']);
});

test('a stop, an answer and what makes something go again over the next link, the same as before', async () => {
  let stored = '';
  vi.stubGlobal('localStorage', { getItem: () => stored, setItem: (_: string, text: string) => (stored = text) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { client, runtime } = startClient();
  await vi.advanceTimersByTimeAsync(0);
  const calls = [
    client.call('runs.cancel', { runId: 'run_1' }),
    client.call('tasks.finish', { id: '1.1.1' }),
    client.call('tasks.create', { title: 'Tea' }),
    client.call('secrets.save', { label: 'Shop', kind: 'password', value: 'correct-horse' }),
  ];
  const sent = runtime.requests.splice(0);
  expect(sent.map(({ once }) => typeof once)).toEqual(['undefined', 'undefined', 'string', 'string']);
  expect([stored.includes('Tea'), stored.includes('correct-horse')]).toEqual([true, false]);
  runtime.drop();
  await vi.advanceTimersByTimeAsync(500);
  expect(runtime.requests).toEqual(sent);
  for (const { id } of sent) client.receiveFrame({ id, result: null });
  expect(await Promise.all(calls)).toEqual([null, null, null, null]);

  const asleep = client.call('work.stop').catch(({ code }) => code);
  runtime.requests.length = 0;
  vi.setSystemTime(Date.now() + 3_600_000);
  runtime.drop();
  await vi.advanceTimersByTimeAsync(500);
  expect(runtime.requests).toEqual([]);
  expect(await asleep).toBe('unavailable');

  const lost = client.call('work.stop').catch(({ code }) => code);
  runtime.up = false;
  runtime.drop();
  await vi.advanceTimersByTimeAsync(8000);
  expect(await lost).toBe('unavailable');
});

test('what would keep the browser busy for long never reaches the page', () => {
  const client = new RpcClient();
  const heard: unknown[] = [];
  client.on('message.created', (line) => heard.push(line));
  const line = (marks: number) => ({ body: `Vie\u0323\u0302t a${'\u0301'.repeat(marks)}b` });
  const frame = () => ({ event: 'message.created', data: line(99_000) });
  for (const sent of [JSON.stringify(frame()), frame()]) client.receiveFrame(sent);
  expect(heard).toEqual([line(16), line(16)]);
});
