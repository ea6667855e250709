import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import type { LinkRole } from '../link-role.ts';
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
