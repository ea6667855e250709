import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { company, join } from './danas-company.ts';
import type { ScriptedDevice, ScriptedLink } from './scripted-device.ts';

// A stolen device of the owner may say all that the owner may, until it is removed. Nothing that it has said keeps the owner
// from removing it, or from having the company as before.

type Entry = Record<string, unknown> & { n: number; name: string };
type Lists = Record<'users' | 'devices', Entry[]>;

const held = '{"seen":{},"users":[],"devices":[]}';
/** The end of all time for a `Date`. */
const endOfTime = 8.64e15;

async function linkUp(device: ScriptedDevice): Promise<{ link: ScriptedLink; lists: Lists }> {
  const link = await device.dial();
  const lists = (await link.call('sync.lists', { users: [], devices: [] }, held)) as Lists;
  await link.call('sync.have', { seen: {}, all: {} }, held);
  return { link, lists };
}

async function goesOn(home: RuntimeProcess, stolen: ScriptedDevice, next: ScriptedDevice): Promise<void> {
  await home.call('devices.revoke', { id: stolen.id });
  await expect(stolen.dial().then((link) => link.call('ping'))).rejects.toThrow('closed 4003');
  expect(await join(home, next, { name: 'Cleo' })).toMatchObject({ status: 'accepted' });
  expect(await (await next.dial()).call('ping')).toMatchObject({ ok: true });
}

test('no PC makes the owner’s a colleague’s, or a removed one', async () => {
  const { home, pc } = await company();
  await join(home, pc(), { name: 'Eve' });
  const stolen = pc();
  await join(home, stolen, 1);
  const { link, lists } = await linkUp(stolen);
  const owners = lists.devices.find(({ n }) => n === 1);
  const eve = lists.users.find(({ name }) => name === 'Eve')?.n;
  for (const [at, change] of [{ user: eve }, { user: 77_777 }, { removedAt: 5 }].entries()) {
    const unit = { k: 'devices', id: '1', v: `1.3.${5000 + at}`, at: Date.now(), s: { ...owners, ...change } };
    await link.call('sync.units', { units: [unit] }, held);
  }
  expect((await home.call('devices.list')).find(({ self }) => self)).toMatchObject({ user: 1, status: 'online' });
  await goesOn(home, stolen, pc());
});

test('a stolen laptop that swaps names with another PC is known by what it was called', async () => {
  const { home, pc } = await company();
  const [study, stolen] = [pc(), pc()];
  for (const [device, name] of [
    [study, 'Study'],
    [stolen, 'Laptop'],
  ] as const) {
    await join(home, device, 1);
    await home.call('devices.rename', { id: device.id, name });
  }
  const { link, lists } = await linkUp(stolen);
  const swaps = [
    [study, 'Laptop'],
    [stolen, 'Study'],
    [stolen, 'Office'],
  ] as const;
  for (const [at, [device, name]] of swaps.entries()) {
    const entry = lists.devices.find(({ ref }) => ref === device.id);
    const unit = {
      k: 'devices',
      id: String(entry?.n),
      v: `1.3.${5000 + at}`,
      at: Date.now() + at,
      s: { ...entry, name },
    };
    await link.call('sync.units', { units: [unit] }, held);
  }
  const seen = (await home.call('devices.list'))
    .filter(({ self }) => !self)
    .map(({ name, former }) => [name, former?.name]);
  expect(seen.sort()).toEqual([
    ['Laptop', 'Study'],
    ['Office', 'Laptop'],
  ]);
});

test('a stolen laptop fixes nothing for good, and leaves numbers for whoever joins next', async () => {
  const { home, pc } = await company();
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const [laptop, stolen] = [pc(), pc()];
  await join(home, laptop, 1);
  await join(home, stolen, 1);
  const { link, lists } = await linkUp(stolen);
  const { agent, version } = home.withData((db) => ({
    agent: db.get('SELECT * FROM agents WHERE id = ?', [mara]),
    version: (n: number) => ({ k: 'agents', id: mara, v: `1.3.${n}` }),
  }));
  const evil = { ...agent, name: 'Evil' };
  const units = [
    { ...version(900), at: endOfTime, s: evil },
    { ...version(901), at: Date.now() + 1000, s: { ...evil, times: { '': Date.now(), name: 1e300 } } },
  ];
  await link.call('sync.units', { units }, held);
  const last = { n: 999_999_999, name: 'Last', addedAt: 5 };
  await link.call('sync.lists', {
    users: [...lists.users, { ...last, ref: 'per_last00000', kind: 'human', role: 'member', status: 'removed' }],
    devices: [...lists.devices, { ...last, user: 1, kind: 'pc', key: pc().pub, ref: pc().id, removedAt: 6 }],
  });
  await goesOn(home, stolen, pc());
  expect((await home.call('devices.list')).map(({ n = 0 }) => n).filter((n) => n > 100)).toEqual([]);

  await home.call('agents.update', { id: mara, patch: { name: 'Mara again' } });
  // It holds what the thief has told it, and passes it on.
  await (await linkUp(laptop)).link.call('sync.units', { units }, held);
  expect((await home.call('agents.get', { id: mara })).name).toBe('Mara again');
});

test('a stolen phone leaves the owner’s PC the stamps that all it writes bears', async () => {
  const { home, phone } = await company();
  const stolen = phone();
  await join(home, stolen, 1);
  const link = await stolen.dial();
  const most = { '1.1': 999_999_999_999_999 };
  for (let method: unknown; method !== 'sync.seen'; ) {
    const asked = await link.receive();
    method = asked.method;
    const result = method === 'sync.have' ? { seen: most, all: { 1: most } } : asked.params;
    if (method) link.send(JSON.stringify({ id: asked.id, result }));
  }
  expect((await home.call('chats.create', { title: 'After', agentIds: [] })).id).toMatch(/^1\.1\.\d{1,4}$/);
});
