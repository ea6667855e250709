import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { LinkRole } from '../../../common/devices/link-role.ts';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { CallLanes } from './call-lanes.ts';
import { linked } from './link.test-support.ts';
import { type PeerHandler, PeerMethodRoles } from './peer-method-roles.ts';
import { PeerRpc } from './peer-rpc.ts';

async function calls(handlers: Record<string, PeerHandler>) {
  const { a, b } = await linked();
  const served = new PeerRpc(b, (method) => handlers[method]);
  return { caller: new PeerRpc(a, () => undefined), served, a, b };
}

test('calls are answered, refused or given up, whatever the other side does', async () => {
  let seen: AbortSignal | undefined;
  const { caller, a, b } = await calls({
    add: (params, from) => [params, from],
    fail: () => {
      throw new OstrelError('conflict', 'Taken.', { details: { by: 'Ann' } });
    },
    big: () => 'x'.repeat(9 * 1024 * 1024),
    hang(_, __, signal) {
      seen = signal;
      return new Promise(() => {});
    },
  });
  expect(await caller.call('add', { n: 1 })).toEqual([{ n: 1 }, 'dev_a']);
  await expect(caller.call('fail', null)).rejects.toMatchObject({ code: 'conflict', details: { by: 'Ann' } });
  await expect(caller.call('none', null)).rejects.toThrow('Unknown peer method none.');
  await expect(caller.call('big', null)).rejects.toThrow('its answer did not come back. Too large');
  await expect(caller.call('hang', null, { timeoutMs: 20 })).rejects.toMatchObject({ code: 'timeout' });
  expect(seen?.aborted).toBe(false);

  const stop = new AbortController();
  const stopped = expect(caller.call('hang', null, { signal: stop.signal })).rejects.toMatchObject({
    code: 'cancelled',
  });
  await setImmediate();
  const byPerson = { details: { stopKind: 'human' } };
  stop.abort(new OstrelError('cancelled', 'Stopped.', byPerson));
  await stopped;
  await vi.waitFor(() => expect(seen?.reason).toMatchObject(byPerson));

  const dropped = expect(caller.call('hang', null)).rejects.toThrow('The link dropped while the call ran');
  await setImmediate();
  b.close();
  await dropped;
  expect(a.closed).toBe(true);
  await expect(caller.call('add', null)).rejects.toMatchObject({ details: { reachable: false } });
});

const piece = 'x'.repeat(mebibyte);
const rounds = async (count: number) => {
  for (let round = 0; round < count; round++) await setImmediate();
};

/** A PC that keeps to no bounds, and calls a method that does not come to an end. */
async function flood(wire: 'a socket' | 'a tunnel', params: unknown) {
  const { a, b, wires } = await linked();
  const timers = new ManualTimers(new ManualClock());
  if (wire === 'a tunnel') wires[1].pause = undefined;
  for (const end of wires) end.isSlow = true;
  const ends: (() => void)[] = [];
  const [flooded, received] = [vi.fn(), new CallLanes()];
  const hang = () => new Promise<void>((end) => ends.push(end));
  new PeerRpc(b, (method) => (method === 'ping' ? () => 'pong' : hang), { timers, received, flooded });
  const send = async (count: number) => {
    for (let id = 0; id < count && !a.closed; id++) {
      a.send({ id: 1000 + id, method: 'sync.units', params });
      await setImmediate();
    }
  };
  return { a, b, timers, ends, flooded, received, send };
}

test('a PC that sends on while its calls hang is slowed where its wire can be, and else cut off', async () => {
  const { a, b, timers, ends, flooded, received, send } = await flood('a socket', piece);
  await send(40);
  expect(ends.length).toBeLessThan(7);
  expect(received.waiting.bytes).toBeLessThan(10 * mebibyte);
  expect([b.closed, flooded.mock.calls]).toEqual([false, []]);
  for (let done = 0; done < 40; done++) {
    ends[done]?.();
    await rounds(3);
  }
  expect(ends).toHaveLength(40);
  // What it sends between the calls is heard all the same, such as the answers that they may wait for.
  await send(30);
  const answered = new PeerRpc(a, () => undefined).call('ping', null);
  for (let look = 0; look < 30; look++) {
    await timers.pass(5000);
    await rounds(3);
  }
  expect(await answered).toBe('pong');
  expect(flooded).not.toHaveBeenCalled();

  const other = await flood('a tunnel', piece);
  await other.send(300);
  expect([other.b.closed, other.flooded.mock.calls.length]).toEqual([true, 1]);
  expect(other.ends.length).toBeLessThan(7);
  expect(other.received.waiting).toEqual({ calls: 0, bytes: 0 });
});

test('large answers that nobody takes are not made by the thousand', async () => {
  const { a, b, wires } = await linked();
  let made = 0;
  new PeerRpc(b, () => async () => {
    made++;
    return piece;
  });
  wires[1].send = () => {};
  for (let id = 0; id < 900; id++) a.send({ id, method: 'files.ofLine', params: null });
  await rounds(20);
  expect(made).toBeLessThan(20);
});

test('an honest PC sends much over a slow wire, and a press does not wait for all of it', async () => {
  const { a, b, wires } = await linked();
  for (const wire of wires) wire.isSlow = true;
  const flooded = vi.fn();
  const done: string[] = [];
  new PeerRpc(b, () => async (params) => params, { flooded });
  const caller = new PeerRpc(a, () => undefined);
  const call = async (method: string, params: unknown) => {
    expect(await caller.call(method, params)).toEqual(params);
    done.push(method);
  };
  const tools = Array.from({ length: 64 }, () => call('tools.call', piece));
  await Promise.all([...tools, call('work.press', 'Stop')]);
  expect(done.indexOf('work.press')).toBeLessThan(10);
  expect([a.closed, flooded.mock.calls]).toEqual([false, []]);
});

test('each kind of linked PC calls what is open to it', () => {
  const roles = new PeerMethodRoles();
  roles.register('ping', () => 'pong', { floor: true });
  roles.register('tools.call', () => 'ran');
  const outdated = new OstrelError('unavailable', 'Update first.');
  const answer = (name: string, role: LinkRole, onlyFloor?: OstrelError) => {
    try {
      return roles.resolve(name, role, onlyFloor)?.(null, 'dev_a', new AbortController().signal);
    } catch (error) {
      return String(error);
    }
  };
  expect([answer('tools.call', 'ceo'), answer('tools.call', 'employer'), answer('unknown', 'ceo')]).toEqual([
    'ran',
    'ran',
    undefined,
  ]);
  expect(answer('tools.call', 'employee')).toContain("An employee's PC does not run tools on this PC.");
  expect([
    answer('ping', 'ceo', outdated),
    answer('tools.call', 'ceo', outdated),
    answer('x', 'ceo', outdated),
  ]).toEqual(['pong', expect.stringContaining('Update first.'), expect.stringContaining('Update first.')]);
});
