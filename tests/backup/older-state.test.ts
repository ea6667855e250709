import { join } from 'node:path';
import { expect, test } from 'vitest';
import { joinAs, ownPcs, pcsOfOneNetwork } from '../devices/two-pcs.ts';
import { freePort } from '../support/free-port.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';

const backUp = async (pc: RuntimeProcess) =>
  (await pc.call('system.backup', { dir: join(tempFolder(), 'stick') })).path;
const again = ({ data, env }: RuntimeProcess) => launchRuntime({ data, env, peer: 'lan' });

async function restored(pc: RuntimeProcess, path: string): Promise<RuntimeProcess> {
  await pc.call('system.restore', { path });
  await pc.stop();
  return again(pc);
}

test('an old backup undoes neither the person’s Stop nor Secure mode, and nothing that their other PC still knows', async () => {
  const [home, laptop] = await ownPcs();
  for (const pc of [home, laptop]) await pc.call('settings.update', { devices: { peerPort: await freePort() } });
  const { id: chat } = await home.call('chats.create', { title: 'Deleted', agentIds: [] });
  const { id: task } = await home.call('tasks.create', { title: 'Pay', to: 'me' });
  const tasks = async (pc: RuntimeProcess) => (await pc.call('tasks.list')).map(({ status }) => status);
  const titles = async (pc: RuntimeProcess) => (await pc.call('chats.list')).flatMap(({ title }) => title || []);
  await expect.poll(() => tasks(laptop)).toEqual(['open']);
  const path = await backUp(home);
  await home.call('chats.delete', { id: chat });
  await home.call('tasks.finish', { id: task });
  await home.call('settings.update', { security: { mode: 'secure' } });
  await home.call('work.stop');
  await expect.poll(async () => [await tasks(laptop), await titles(laptop)]).toEqual([['done'], []]);
  await laptop.stop();

  const alone = await restored(home, path);
  expect(await titles(alone)).toEqual(['Deleted']);
  expect(await alone.call('work.state')).toMatchObject({ stopped: true });
  expect((await alone.call('settings.get')).security?.mode).toBe('secure');
  expect(alone.problems()).toEqual([]);

  const back = await again(laptop);
  for (const pc of [alone, back])
    await expect.poll(async () => [await tasks(pc), await titles(pc)], { timeout: 40_000 }).toEqual([['done'], []]);
});

test('a new PC with the backup of one that lives on leaves that one its agents', async () => {
  const pcs = await pcsOfOneNetwork(['Dana', 'Laptop', 'New']);
  const [home, laptop, bought] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  // Records have versions, which the backup then holds, once there is another device.
  await joinAs('owner', home, laptop, 'Laptop');
  await expect.poll(async () => (await laptop.call('agents.list')).length).toBe(1);
  const copy = await restored(bought, await backUp(home));
  const [agent] = await copy.call('agents.list');
  await copy.call('agents.update', { id: agent?.id, patch: { role: 'Cook' } });
  await joinAs('owner', home, copy, 'New');
  const place = async () => (await copy.call('agents.list')).map(({ deviceId }) => deviceId);
  const { id } = (await home.call('devices.list')).find(({ self }) => self) ?? {};
  await expect.poll(place).toEqual([id]);
  await expect.poll(async () => (await home.call('agents.list'))[0]?.role).toBe('Cook');
  expect(await place()).toEqual([id]);
});
