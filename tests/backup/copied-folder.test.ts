import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ScheduleStore } from '../../runtime/tasks/schedules/schedule-store.ts';
import { ownPcs } from '../devices/two-pcs.ts';
import { firstChat } from '../page/chat-page.ts';
import { freePort } from '../support/free-port.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';

const again = ({ data, env }: RuntimeProcess) => launchRuntime({ data, env, peer: 'lan' });
const tasksOf = async (pc: RuntimeProcess) => (await pc.call('tasks.list')).map(({ title }) => title).sort();

async function add(pc: RuntimeProcess, ...titles: string[]): Promise<string[]> {
  const ids: string[] = [];
  for (const title of titles) ids.push((await pc.call('tasks.create', { title, to: 'me' })).id);
  return ids;
}

/** As the system's own backup does, or a person in their file manager. */
function copyFolder(from: string, to: string): void {
  rmSync(to, { recursive: true, force: true });
  cpSync(from, to, { recursive: true, preserveTimestamps: true });
}

test('a PC that the system’s own backup sets back gives no id again, and reminds of nothing twice', async () => {
  const [home, laptop] = await ownPcs();
  for (const pc of [home, laptop]) await pc.call('settings.update', { devices: { peerPort: await freePort() } });
  const { chatId, agentId } = await firstChat(home);
  const id = 'sch_plants';
  // Only agents' tools make reminders; a new rule revives this ended one.
  home.withData((db) =>
    new ScheduleStore(db).insert({
      id,
      ownerId: agentId,
      conversationId: chatId,
      kind: 'reminder',
      title: 'Water the plants',
      spec: { at: 0 },
      payload: {},
      active: false,
      runs: 0,
      createdAt: Date.now(),
    }),
  );
  await home.call('schedules.update', { id, spec: { at: Date.now() + 10_000 } });
  const planned = async (pc: RuntimeProcess) => (await pc.call('schedules.list')).filter(({ active }) => active).length;
  await expect.poll(() => planned(laptop)).toBe(1);
  await home.stop();
  const saved = join(tempFolder(), 'saved');
  copyFolder(home.data, saved);

  const since = await again(home);
  const before = await add(since, 'Rent', 'Milk', 'Bread');
  await expect.poll(async () => [await planned(laptop), await tasksOf(laptop)]).toEqual([0, ['Bread', 'Milk', 'Rent']]);
  await since.stop();
  copyFolder(saved, home.data);

  const back = await again(home);
  const after = await add(back, 'Flour', 'Eggs', 'Salt');
  const all = ['Bread', 'Eggs', 'Flour', 'Milk', 'Rent', 'Salt'];
  await expect.poll(async () => [await tasksOf(back), await tasksOf(laptop)], { timeout: 40_000 }).toEqual([all, all]);
  expect(new Set([...before, ...after]).size).toBe(6);
  await expect.poll(() => planned(back)).toBe(0);
  expect(back.withData((db) => db.get('SELECT runs FROM schedules WHERE id = ?', [id]))).toEqual({ runs: 0 });
});

test('a company whose folder was copied to another machine is one of its own there, and says what to do', async () => {
  const env = { OSTREL_MACHINE_ID: 'old' };
  const home = await launchRuntime({ env });
  await add(home, 'Rent');
  const self = async (pc: RuntimeProcess) => (await pc.call('devices.list')).find((device) => device.self)?.id;
  const known = await self(home);
  await home.stop();
  const data = join(tempFolder(), 'company');
  copyFolder(home.data, data);

  const [old, copy] = await Promise.all([
    launchRuntime({ data: home.data, env: { OSTREL_MACHINE_ID: 'old' } }),
    launchRuntime({ data, env: { OSTREL_MACHINE_ID: 'new' } }),
  ]);
  expect([await self(old), await self(copy)]).toEqual([known, expect.not.stringMatching(`^${known}$`)]);
  expect(await tasksOf(old)).toEqual(['Rent']);
  expect(await tasksOf(copy)).toEqual(['Rent', 'Retire this company where it ran before']);
  expect(await add(old, 'Milk')).not.toEqual(await add(copy, 'Milk'));
});
