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
