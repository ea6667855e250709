import { randomInt } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { joinAs, pcsOfOneNetwork } from './two-pcs.ts';

const poll = { timeout: 30_000 };
const again = ({ data, env }: RuntimeProcess) => launchRuntime({ data, env, peer: 'lan' });
const personAt = async (pc: RuntimeProcess) => (await pc.call('people.list')).find(({ name }) => name === 'Ann');

/** Dana's two PCs, and Ann's. */
async function start(): Promise<[RuntimeProcess, RuntimeProcess, RuntimeProcess]> {
  const pcs = await pcsOfOneNetwork(['Dana', 'Laptop', 'Ann']);
  const [home, laptop, anns] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  await joinAs('owner', home, laptop, 'Laptop');
  await joinAs('member', home, anns, 'Ann');
  for (const pc of pcs)
    await expect
      .poll(async () => (await pc.call('devices.list')).filter(({ status }) => status === 'online').length, poll)
      .toBe(3);
  return [home, laptop, anns];
}

test.each(['linked', 'apart'])(
  'the owner hears once that somebody has left while %s, and has their work back',
  async (was) => {
    const [first, laptop, hers] = await start();
    let [home, anns] = [first, hers];
    const ann = (await personAt(home))?.id ?? '';
    const { id: taskId } = await home.call('tasks.create', { title: 'Print', to: ann });
    await expect.poll(async () => (await anns.call('tasks.list')).map(({ id }) => id), poll).toContain(taskId);
    let page = await home.connect();
    if (was === 'apart') {
      const peerPort = randomInt(20_000, 30_000);
      await home.call('settings.update', { devices: { peerPort } });
      const known = async () => (await anns.call('devices.list')).flatMap(({ addresses }) => addresses).join();
      await expect.poll(known, poll).toContain(`:${peerPort}`);
      for (const pc of [home, laptop]) await pc.stop();
    }
    if (was === 'linked') await page.subscribe('system');
    await anns.call('devices.leave');
    expect(await anns.call('work.state')).toMatchObject({ left: true });
    if (was === 'apart') {
      await anns.stop();
      home = await again(home);
      page = await home.connect();
      await page.subscribe('system');
      anns = await again(anns);
    }

    await expect.poll(() => personAt(home), poll).toMatchObject({ status: 'revoked' });
    await expect.poll(() => home.call('tasks.get', { id: taskId }), poll).not.toMatchObject({ assigneeId: ann });
    expect(await home.call('tasks.get', { id: taskId })).toMatchObject({ status: 'open' });
    await sleep(6000);
    const told = page.heard('notify').filter(({ title }) => title === 'Ann has left the company');
    expect(told).toHaveLength(1);
  },
  120_000,
);
