import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { readRequest } from '../../server/rpc/read-request.ts';
import { EventBus } from '../../storage/event-bus.ts';
import { linked } from '../link/link.test-support.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import type { PhoneConnection } from './phone-connection.ts';
import { PhoneHub } from './phone-hub.ts';
import { onListsHop, onPhonePage } from './phone-signals.ts';
import type { PhonePath } from './phone-traffic.ts';

const id = 'dev_phone';
const settled = () => new Promise(setImmediate);

function hub() {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const bus = new EventBus();
  const online: boolean[] = [];
  const attached: PhoneConnection[] = [];
  let scope: CallerScope | undefined = { kind: 'device', deviceId: id };
  const phones = new PhoneHub({
    services: { bus, clock, log: memoryLog() },
    attach: (phone) => void attached.push(phone),
    scopeOf: () => scope,
    onChange: (_, isOnline) => void online.push(isOnline),
    timers,
  });
  onTestFinished(() => phones.close());
  /** The phone's end of a new channel, with what arrives there. */
  const open = async (path: PhonePath) => {
    const { a, b, wires } = await linked();
    const got: unknown[] = [];
    a.onMessage((message) => got.push(message));
    phones.add(b, id, path);
    return { phone: a, got, here: b, wires };
  };
  return { phones, bus, timers, online, attached, open, setScope: (next?: CallerScope) => (scope = next) };
}

async function say(phone: LinkChannel, ...messages: unknown[]): Promise<void> {
  for (const message of messages) phone.send(message);
  await settled();
  await settled();
}

test('a phone is called over its newest channel, and answers over any', async () => {
  const { phones, bus, online, open } = hub();
  await expect(phones.call(id, 'ping', null)).rejects.toMatchObject({ details: { reachable: false } });
  const [direct, relay] = [await open('direct'), await open('relay')];
  const call = phones.call(id, 'ping', null);
  const replies: unknown[] = [];
  bus.on('phoneUse.reply', (reply) => replies.push(reply));
  for (const op of ['files', 'tap'])
    bus.emit('phoneUse.request', { deviceId: id, id: op, op, args: {}, deadlineMs: 5 });
  await settled();
  expect(relay.got).toMatchObject([
    { id: 1, method: 'ping' },
    { id: 3, params: { id: 'tap', op: 'tap', args: {} } },
  ]);
  expect(direct.got).toMatchObject([{ id: 2, method: 'phoneUse.request', params: { op: 'files' } }]);

  const off = { code: 'off', message: 'Phone use is off.' };
  await say(direct.phone, { id: 9, result: 'unasked' }, { id: 1, result: 'pong' }, { id: 3, error: off });
  expect(await call).toBe('pong');
  direct.phone.close();
  await settled();
  expect(replies).toEqual([
    { deviceId: id, id: 'tap', error: off },
    { deviceId: id, id: 'files', error: { code: 'unavailable', message: expect.stringContaining('link dropped') } },
  ]);
  expect([phones.isOnline(id), online]).toEqual([true, [true]]);
  relay.phone.close();
  await settled();
  expect([phones.isOnline(id), online]).toEqual([false, [true, false]]);
});

test('a call that its caller gives up ends on the phone too', async () => {
  const { phones, timers, open } = hub();
  const { got } = await open('direct');
  const stop = new AbortController();
  const call = phones.call(id, 'ping', null, { signal: stop.signal });
  stop.abort();
  await expect(call).rejects.toThrow('Cancelled.');
  await settled();
  expect(got).toMatchObject([{ id: 1 }, { cancel: 1 }]);
  const late = expect(phones.call(id, 'ping', null)).rejects.toThrow('The phone did not answer in time.');
  await timers.pass(120_000);
  await late;
  expect(got.at(-1)).toEqual({ t: 'beat' });
});

test('what does not fit the link is said to whoever asked', async () => {
  const { phones, attached, open } = hub();
  const { got } = await open('direct');
  const tooMuch = 'x'.repeat(9_000_000);
  attached[0]?.send({ id: 7, result: tooMuch });
  attached[0]?.send({ event: 'notify', data: tooMuch });
  await expect(phones.call(id, 'ping', tooMuch)).rejects.toThrow('Too large for the link');
  await settled();
  const message = expect.stringMatching(/^The answer did not fit the link\. Too large/);
  expect(got).toEqual([{ id: 7, error: { code: 'bad_request', message } }]);
});

test('a phone that asks for much at once gets all of it, a little at a time, and short answers first', async () => {
  const { attached, timers, open } = hub();
  const { phone, got, wires } = await open('relay');
  wires[1].isSlow = true;
  wires[0].pause?.();
  let pieces = 0;
  attached[0]?.onMessage((request) => {
    const { id, method }: JsonObject & { id: number } = readRequest(request) ?? { id: 0 };
    if (method === 'ping') attached[0]?.send({ id, result: 'pong' });
    // The first four come from a PC that takes its time.
    else if (++pieces > 4) attached[0]?.send({ id, result: 'x'.repeat(mebibyte) });
  });
  for (let id = 1; id <= 60; id++) phone.send({ id, method: id <= 30 ? 'files.piece' : 'ping' });
  for (let round = 0; round < 100; round++) await settled();
  expect(pieces).toBeLessThan(10);
  wires[0].resume?.();
  await expect.poll(() => got.length).toBeGreaterThan(30);
  await timers.pass(1000);
  await expect.poll(() => got).toHaveLength(56);
  expect(got.slice(0, 40).filter((answer) => (answer as { result: string }).result === 'pong')).toHaveLength(30);
});

test('a phone whose rights have changed links anew', async () => {
  const { phones, attached, open, setScope } = hub();
  const before = await open('direct');
  setScope({ kind: 'person', personId: 'per_a', deviceId: id, role: 'member' });
  expect(phones.isCurrent(id)).toBe(false);
  await open('direct');
  expect([before.here.closed, attached.length, phones.isCurrent(id)]).toEqual([true, 2, true]);
  setScope();
  expect((await open('relay')).here.closed).toBe(true);
});

test('only news of its newest channel counts as the phone’s page', async () => {
  const { phones, bus, open } = hub();
  const pages: unknown[] = [];
  onPhonePage(bus, (_, page) => pages.push(page));
  const [old, newest] = [await open('relay'), await open('direct')];
  const page = { t: 'sync.page', gen: 2, front: true, ready: false };
  await say(old.phone, page);
  await say(newest.phone, page, page, { ...page, gen: 1 }, { ...page, ready: 1 }, { ...page, ready: true });
  expect(pages).toEqual([
    { gen: 2, front: true, ready: false },
    { gen: 2, front: true, ready: true },
  ]);

  const [lists, other] = [new AbortController(), new AbortController()];
  const hops: unknown[] = [];
  for (const { signal } of [lists, other]) onListsHop(signal, (phase) => hops.push(phase));
  const calls = [phones.call(id, 'sync.lists', null, lists), phones.call(id, 'ping', null, other)].map((call) =>
    call.catch(() => {}),
  );
  const hop = { t: 'sync.lists-hop', id: 1, phase: 'posted', gen: 2, front: true };
  await say(old.phone, hop);
  await say(newest.phone, hop, { ...hop, id: 2 }, { ...hop, phase: 'done' }, { ...hop, phase: 'page' });
  expect(hops).toEqual(['posted', 'page']);
  phones.close();
  await Promise.all(calls);
});
