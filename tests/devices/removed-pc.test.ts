import { createPrivateKey, randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { company, join } from './danas-company.ts';
import { bytes, ScriptedDevice } from './scripted-device.ts';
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
    await laptop.call('messages.send', { conversationId, body: 'Only here' });
    if (was === 'off') await laptop.stop();
    await removeOther(home);
    const found = was === 'off' ? await launchRuntime({ data: laptop.data, peer: 'lan' }) : laptop;
    await expect.poll(() => found.call('work.state')).toMatchObject({ stopped: true, removed: true });

    const lost = found.call('messages.send', { conversationId, body: 'To nobody' });
    await expect(lost).rejects.toThrow('removed from the company, so nobody would get what you write');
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

test('a stolen laptop that was removed does not have the owner’s PC removed by way of one that was off', async () => {
  const [home, study] = await ownPcs();
  const { pc } = await company(home);
  const thief = pc();
  await join(home, thief, 1);
  for (const each of [home, study])
    await each.call('settings.update', { devices: { peerPort: randomInt(20_000, 30_000) } });
  const known = async () => (await study.call('devices.list')).map(({ id }) => id);
  await expect.poll(known).toContain(thief.id);
  const address = async (of: RuntimeProcess) => (await of.call('devices.list')).find(({ self }) => self)?.addresses[0];
  const seen = async () => (await home.call('devices.list')).find(({ name }) => name === 'Laptop')?.addresses;
  const own = await address(study);
  await expect.poll(seen).toContain(own);
  await study.stop();
  await home.call('devices.revoke', { id: thief.id });
  const pub = home.withData((db) => String(db.get('SELECT public_key AS pub FROM devices WHERE self')?.pub));
  await home.stop();

  const deceived = await launchRuntime({ data: study.data, peer: 'lan' });
  const there = Object.assign(new ScriptedDevice(own ?? '', thief.id), { keys: thief.keys, pub: thief.pub });
  const link = await there.dial();
  await link.call('company.state', { removed: [thief.remove({ pub } as ScriptedDevice, [], 1000)] });
  deceived.child.kill('SIGSTOP');
  const again = await launchRuntime({ data: home.data, peer: 'lan' });
  const page = await again.connect();
  await page.subscribe('system');
  deceived.child.kill('SIGCONT');
  const title = 'Laptop no longer lets this PC in';
  await expect.poll(() => page.heard('notify')).toContainEqual(expect.objectContaining({ title }));
  expect(await again.call('work.state')).toMatchObject({ stopped: false });
});

test('the company’s key, which members’ PCs hold and keep, names the company nowhere anew and opens no door', async () => {
  const { home, pc, phone } = await company();
  const ann = pc();
  const { grant } = (await join(home, ann, { name: 'Ann' })) as {
    grant: { company: { key: { pub: string; pkcs8: string } } };
  };
  const { key } = grant.company;
  const secret = createPrivateKey({ key: Buffer.from(key.pkcs8, 'base64'), format: 'der', type: 'pkcs8' });
  const signer = Object.assign(pc(), { keys: { secret, raw: bytes(key.pub) }, pub: key.pub });
  const { companyId } = (await home.call('remote.state')).self;
  const link = await ann.dial();
  const other = (await keyOfAnotherCompany()) as object;
  await link.call('company.state', { key: { ...other, gen: 9 }, removed: [signer.remove(ann)] });
  expect((await home.call('remote.state')).self.companyId).toBe(companyId);
  expect(await link.call('ping')).toMatchObject({ ok: true });

  await home.call('devices.revoke', { id: ann.id });
  for (const fresh of [pc(), phone()]) {
    const rows = [signer.vouchFor(fresh, 1), ann.vouchFor(fresh, 1)];
    await expect(fresh.dial({ rows }).then((again) => again.call('ping'))).rejects.toThrow(/closed 400[03]/);
  }
  await expect(signer.dial().then((again) => again.call('ping'))).rejects.toThrow(/closed 400[03]/);
});

async function keyOfAnotherCompany(): Promise<unknown> {
  const { home, pc } = await company();
  const { grant } = (await join(home, pc(), { name: 'Eve' })) as { grant: { company: { key: unknown } } };
  return grant.company.key;
}
