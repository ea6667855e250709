import { readFileSync } from 'node:fs';
import { join as joined } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect } from 'vitest';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { Lab, onHosts } from './lab.ts';
import { joinCompany, otherPc, setUp } from './two-homes.ts';

/** An agent at home writes a file on the other PC, which takes a link. */
async function writeThere(home: RuntimeProcess, path: string): Promise<void> {
  const [agent] = await home.call('agents.list');
  const { id: conversationId } = await home.call('chats.direct', { memberId: agent?.id });
  const call = { device: 2, path, content: 'From home' };
  await home.call('messages.send', { conversationId, body: `[[tool:files.write ${JSON.stringify(call)}]]` });
}

const written = (pc: RuntimeProcess, path: string) =>
  expect.poll(() => readFileSync(joined(pc.data, 'workspace', path), 'utf8'), { timeout: 30_000 }).toBe('From home');

onHosts('PCs of one network link without any server, and a pulled cable costs no work', async () => {
  const lab = new Lab();
  const [home, laptop] = await Promise.all([lab.launch('home'), lab.launch('laptop')]);
  await setUp(home, 'Dana');
  await joinCompany(laptop, home, 'myId');
  await expect.poll(async () => (await otherPc(home))?.status).toBe('online');

  lab.cut('laptop');
  await writeThere(home, 'during-the-cut.md');
  await sleep(3000);
  expect((await otherPc(home))?.status).toBe('online');
  lab.plug('laptop');
  await written(laptop, 'during-the-cut.md');

  lab.cut('laptop');
  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 120_000 }).not.toBe('online');
  lab.plug('laptop');
  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 60_000 }).toBe('online');
  await writeThere(home, 'after-the-cut.md');
  await written(laptop, 'after-the-cut.md');
});

onHosts('a PC that leaves the network stays linked over the tailnet', async () => {
  const lab = new Lab();
  lab.tailnet('home', 'laptop');
  const [home, laptop] = await Promise.all([lab.launch('home'), lab.launch('laptop')]);
  await setUp(home, 'Dana');
  await joinCompany(laptop, home, 'companyId');
  await expect.poll(async () => (await otherPc(home))?.status).toBe('online');
  expect(await otherPc(laptop)).toMatchObject({ joinedAs: 'employee' });

  lab.cut('laptop');
  await writeThere(home, 'on-the-road.md');
  // It is the colleague's own PC.
  const asked = async () => (await laptop.call('security.requests'))[0];
  await expect.poll(asked).toMatchObject({ capability: 'otherPcs' });
  await laptop.call('security.answer', { id: (await asked())!.id, answer: 'once' });
  await written(laptop, 'on-the-road.md');
});
