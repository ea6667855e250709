import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { playedCompany, server } from '../../connectors/played-apps.test-support.ts';

const tasks = { id: 'tasks', name: 'Tasks', transport: 'http' };
const home = { url: 'http://192.168.1.20/mcp' };

async function company(entries = {}) {
  const made = await playedCompany({ mcp: entries });
  await made.services.apps.idle();
  const call = (method: string, params?: object, scope?: CallerScope) =>
    callMethod(made.services, method, params, scope);
  return { ...made, call };
}

test('an app is added, listed without its keys, switched, given a token and removed', async () => {
  const { call, services } = await company();
  const headers = { Authorization: 'Bearer secret://key', 'X-Team': 'hush-hush' };
  const entries = [{ name: 'Tasks', entry: { url: `${server.url}?code=hush-hush`, headers } }];
  await call('apps.validateAdd', { entries });
  expect(await call('apps.list')).toEqual([]);
  await call('apps.add', { entries });
  await services.apps.idle();
  expect(await call('apps.list')).toEqual([
    { ...tasks, address: 'tasks.example', status: 'ok', tools: 2, toolNames: ['listItems', 'add'] },
  ]);
  await call('apps.setEnabled', { ...tasks, enabled: false });
  expect(await call('apps.list')).toMatchObject([{ status: 'off', tools: 0 }]);
  await expect(call('apps.reconnect', tasks)).rejects.toThrow('Tasks is turned off ("disabled": true in its file).');
  await call('apps.setEnabled', { ...tasks, enabled: true });
  await call('apps.setToken', { ...tasks, secretId: 'other' });
  expect(await call('apps.reconnect', { id: 'tasks' })).toMatchObject({ status: 'ok' });
  await call('apps.remove', tasks);
  expect(await call('apps.list')).toEqual([]);
});

test.each<[string, object, string, CallerScope?]>([
  ['apps.reconnect', { id: 'a'.repeat(25) }, 'Invalid parameter "id": expected an app id.'],
  ['apps.reconnect', { id: 'tasks' }, 'Invalid parameter "target": expected a connector id, name', callers.phone],
  ['apps.reconnect', { ...tasks, name: 'Other' }, 'Connector changed; refresh the list.'],
  ['apps.reconnect', { id: 'gone' }, 'No connector "gone"'],
  ['apps.remove', { ...tasks, id: '1' }, 'Invalid parameter "target"'],
  ['apps.setToken', { ...tasks, transport: 'stdio', secretId: 'a' }, 'expected an HTTP connector and secret id.'],
  ['apps.add', { entries: Array(41).fill({ name: 'A', entry: server }) }, 'a connector list of at most 40 entries.'],
  [
    'apps.add',
    { entries: [{ name: 'A', entry: server, more: 1 }] },
    'Invalid parameter "params.more": expected one of',
  ],
  ['apps.add', { entries: [{ name: 'A', entry: [] }] }, 'expected name and entry pairs.'],
  ['apps.list', {}, 'HTTPS', callers.lanPhone],
])('%s refuses %o', async (method, params, text, scope) => {
  const { call } = await company({ Tasks: server });
  await expect(call(method, params, scope)).rejects.toThrow(text);
});

test('only the person opens the way to a plain address at home, and only to that one', async () => {
  const { call, played, services, mara, write } = await company();
  const homes = () => played.opened.map((target) => target.kind === 'http' && target.home);
  await call('apps.add', { entries: [{ name: 'Mine', entry: home }] });
  await call('apps.add', { entries: [{ name: 'Theirs', entry: home }] }, callers.agent(mara));
  await services.apps.idle();
  expect(homes()).toEqual(['http://192.168.1.20', undefined]);
  write.mcp({ Mine: { url: 'http://192.168.1.1/mcp' } });
  await expect.poll(homes, { timeout: 20_000 }).toEqual(['http://192.168.1.20', undefined, undefined]);
});

test('an entry that cannot be read is told of, and named by what it holds up', async () => {
  const { call, services, write } = await company({ Tasks: server });
  const told = vi.fn();
  services.bus.on('apps.problems', told);
  write.mcp({ Tasks: server, Notes: { ur: server.url } });
  services.apps.takeArrived();
  expect(told).toHaveBeenCalledOnce();
  const text = 'mcp.json: "Notes" needs "url" or "command".';
  expect(await call('apps.problems')).toEqual([{ file: 'mcp', text }]);
  await expect(call('apps.reconnect', tasks)).rejects.toThrow(text);
  await expect(call('apps.setEnabled', { ...tasks, enabled: false })).rejects.toThrow(text);
});
