import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { company, join } from './danas-company.ts';
import type { ScriptedDevice } from './scripted-device.ts';
import { ownPcs } from './two-pcs.ts';

async function removeOther(home: RuntimeProcess): Promise<void> {
  const other = (await home.call('devices.list')).find(({ self }) => !self);
  await home.call('devices.revoke', { id: other?.id });
}

test.each(['linked', 'off'])(
  'a PC that is removed while it is %s ends its agents’ work and keeps all it has',
  async (was) => {
    const [home, laptop] = await ownPcs();
    const { id: agentId } = await laptop.call('agents.create', { name: 'Mara' });
    const { id: conversationId } = await laptop.call('chats.direct', { memberId: agentId });
    const lines = async (pc: RuntimeProcess) =>
      (await pc.call('messages.list', { conversationId })).map(({ body }) => body);
    if (was === 'off') await laptop.stop();
    await removeOther(home);
    const found = was === 'off' ? await launchRuntime({ data: laptop.data, peer: 'lan' }) : laptop;
    await expect.poll(() => found.call('work.state')).toMatchObject({ stopped: true, removed: true });

    await found.call('messages.send', { conversationId, body: 'Only here' });
    await expect(found.call('work.resume')).rejects.toThrow('This PC was removed from the company.');
    const { path, secrets } = await found.call('companies.export', { dir: tempFolder() });
    expect([path, secrets]).toEqual([expect.any(String), 0]);
    await found.stop();
    const again = await launchRuntime({ data: laptop.data, peer: 'lan' });
    expect(await again.call('work.state')).toMatchObject({ stopped: true, removed: true });
    expect((await again.call('remote.state')).self.findable).toBe(false);
    expect(await lines(again)).toEqual(['Only here']);
  },
);

test('a PC goes on though others say it was removed who may not, or may no longer', async () => {
  const { home, pc } = await company();
  const [ann, stolen] = [pc(), pc()];
  await join(home, ann, { name: 'Ann' });
  await join(home, stolen, 1);
  await home.call('devices.revoke', { id: stolen.id });
  const link = await ann.dial();
  const pub = home.withData((db) => String(db.get('SELECT public_key AS pub FROM devices WHERE self')?.pub));
  const removed = [ann, stolen].map((thief) => thief.remove({ pub } as ScriptedDevice));
  await link.call('company.state', { removed });
  expect(await home.call('work.state')).toMatchObject({ stopped: false });
});
