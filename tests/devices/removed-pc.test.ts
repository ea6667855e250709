import { createPrivateKey, randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { company, join } from './danas-company.ts';
import { bytes, ScriptedDevice } from './scripted-device.ts';
import { joinAs, ownPcs, pcsOfOneNetwork, twoPcs } from './two-pcs.ts';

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

const again = ({ data, env }: RuntimeProcess) => launchRuntime({ data, env, peer: 'lan' });

test('a member who was removed goes on with their own agents, and may come back', async () => {
  const [home, anns] = await twoPcs();
  await anns.call('agents.create', { name: 'Kim' });
  await joinAs('member', home, anns, 'Ann');
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const shareWithAnn = async (title: string) => {
    const ann = (await home.call('people.list')).findLast(({ name }) => /^Ann( 2)?$/.test(name))?.id ?? '';
    const { id } = await home.call('chats.create', { title, agentIds: [mara], people: [ann] });
    return { id, ann };
  };
  const linesAt = (pc: RuntimeProcess) => () =>
    pc.withData((db) => db.all('SELECT author_id AS id, body FROM messages').map(({ id, body }) => `${id}: ${body}`));
  const answersOf = async (pc: RuntimeProcess, conversationId: string, agentId: string, body: string) => {
    await pc.call('messages.send', { conversationId, body });
    const answer = expect.stringMatching(new RegExp(`^${agentId}: .*${body}`, 's'));
    await expect.poll(linesAt(pc), { timeout: 20_000 }).toContainEqual(answer);
  };
  const shared = await shareWithAnn('Shared');
  await expect.poll(async () => (await anns.call('chats.list')).map(({ id }) => id)).toContain(shared.id);
  const annsPc = (await home.call('devices.list')).find(({ self }) => !self)?.id;
  await home.call('agents.update', { id: mara, patch: { deviceId: annsPc } });
  await answersOf(anns, shared.id, mara, 'At work there');

  await home.call('people.revoke', { id: shared.ann });
  await expect.poll(() => anns.call('work.state')).toMatchObject({ stopped: false, left: true });
  const kim = (await anns.call('agents.list')).find(({ name }) => name === 'Kim')?.id ?? '';
  const own = (await anns.call('chats.direct', { memberId: kim })).id;
  await answersOf(anns, own, kim, 'Still here');
  await anns.stop();
  const removed = await again(anns);
  await answersOf(removed, own, kim, 'Here after a start');
  await removed.call('tasks.create', { title: 'Own', conversationId: own });
  for (const lost of [
    removed.call('messages.send', { conversationId: shared.id, body: 'To nobody' }),
    removed.call('tasks.create', { title: 'For nobody', conversationId: shared.id }),
  ])
    await expect(lost).rejects.toThrow('removed from the company');

  await joinAs('member', home, removed, 'Ann');
  await expect.poll(async () => (await removed.call('remote.state')).outgoing?.status).toBe('accepted');
  await removed.stop();
  const back = await again(anns);
  await answersOf(back, own, kim, 'And after the return');
  const anew = await shareWithAnn('Anew');
  await expect.poll(async () => (await back.call('chats.list')).map(({ id }) => id)).toContain(anew.id);
  await back.call('messages.send', { conversationId: anew.id, body: 'Hello again' });
  const answer = expect.stringMatching(new RegExp(`^${mara}: .*Hello again`, 's'));
  for (const pc of [home, back]) await expect.poll(linesAt(pc), { timeout: 30_000 }).toContainEqual(answer);
  expect(linesAt(home)().filter((line) => /Here after|Still here/.test(line))).toEqual([]);
});

test('a PC that was removed joins its company again in place, and nothing that it held is lost or there twice', async () => {
  const [home, laptop] = await ownPcs();
  const written = (pc: RuntimeProcess) => () =>
    pc.withData((db) =>
      db
        .all(
          `SELECT id, body FROM messages WHERE body LIKE 'Line %' UNION ALL SELECT id, title FROM tasks ORDER BY 2, 1`,
        )
        .map(({ id, body }) => `${id} ${body}`),
    );
  const { id: agentId } = await laptop.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await laptop.call('chats.create', { title: 'Trip', agentIds: [] });
  const say = (pc: RuntimeProcess, body: string) => pc.call('messages.send', { conversationId, body });
  await say(laptop, 'Line that both have');
  await expect.poll(written(home)).toEqual(written(laptop)());
  await laptop.stop();
  home.child.kill('SIGSTOP');
  const apart = await again(laptop);
  await say(apart, 'Line of the laptop alone');
  await apart.call('tasks.create', { title: 'Task of the laptop alone' });
  await apart.stop();
  home.child.kill('SIGCONT');

  await removeOther(home);
  await say(home, 'Line said meanwhile');
  const removed = await again(laptop);
  await expect.poll(() => removed.call('work.state')).toMatchObject({ removed: true });
  await expect(say(removed, 'Line to nobody')).rejects.toThrow('removed from the company');

  await joinAs('owner', home, removed);
  await expect.poll(async () => (await removed.call('remote.state')).outgoing?.status).toBe('accepted');
  await removed.stop();
  const back = await again(laptop);
  expect(await back.call('work.state')).toMatchObject({ stopped: false });
  await say(back, 'Line after the return');
  await expect.poll(written(home), { timeout: 30_000 }).toHaveLength(5);
  await expect.poll(written(back)).toEqual(written(home)());
  expect((await home.call('agents.list')).filter(({ name }) => name === 'Mara')).toMatchObject([{ id: agentId }]);
  const pcs = await home.call('devices.list');
  expect(pcs.filter(({ self }) => !self)).toMatchObject([{ status: 'online' }]);
});

test('the PC that let in the one that removed it links with all of the company’s once it is back', async () => {
  const [home, study, laptop] = (await pcsOfOneNetwork(['Dana', 'Study', 'Laptop'])) as [
    RuntimeProcess,
    RuntimeProcess,
    RuntimeProcess,
  ];
  const expectLinked = async (...pcs: RuntimeProcess[]) => {
    const linked = async (pc: RuntimeProcess) =>
      (await pc.call('devices.list')).filter(({ self, status }) => !self && status === 'online').length;
    for (const pc of pcs) await expect.poll(() => linked(pc), { timeout: 30_000 }).toBe(pcs.length - 1);
  };
  await joinAs('owner', home, study);
  await expectLinked(home, study);
  await removeOther(study);
  await expect.poll(() => home.call('work.state')).toMatchObject({ removed: true });
  await joinAs('owner', study, laptop);
  await expectLinked(study, laptop);
  await joinAs('owner', study, home);
  await home.stop();
  await expectLinked(await again(home), study, laptop);
});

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

test('the owner’s PC stops when a stolen laptop removes it, and goes on once they say on another that they have it', async () => {
  const [home, study] = await ownPcs();
  const { pc } = await company(home);
  const thief = pc();
  await join(home, thief, 1);
  const listed = async (id: string) => (await study.call('devices.list')).find((device) => device.id === id);
  await expect.poll(() => listed(thief.id)).toBeDefined();
  const { id = '' } = (await home.call('devices.list')).find(({ self }) => self) ?? {};
  const pub = home.withData((db) => String(db.get('SELECT public_key AS pub FROM devices WHERE self')?.pub));
  const link = await thief.dial();
  const params = { removed: [thief.remove({ pub } as ScriptedDevice)] };
  link.send(JSON.stringify({ id: 1, method: 'company.state', params }));
  await expect.poll(() => home.call('work.state')).toMatchObject({ stopped: true, removed: true });

  // It tells the other PC by whose word it was removed.
  const disputed = async () => (await listed(thief.id))?.disputed?.map((device) => device.id);
  await expect.poll(disputed, { timeout: 20_000 }).toEqual([id]);
  await study.call('devices.revoke', { id: thief.id, back: [id] });
  await expect.poll(() => home.call('work.state'), { timeout: 60_000 }).toMatchObject({ isBack: true });
  await home.stop();
  const back = await again(home);
  await expect.poll(async () => (await listed(id))?.status, { timeout: 20_000 }).toBe('online');
  expect(await back.call('work.state')).toMatchObject({ stopped: false });
});

test('a stolen laptop that removed all of the owner’s PCs ends none once it is removed on the one that let it in', async () => {
  const [home, study] = await ownPcs();
  const thief = (await company(home)).pc();
  await join(home, thief, 1);
  const peerPort = randomInt(20_000, 30_000);
  await home.call('settings.update', { devices: { peerPort } });
  const knownThere = async () => (await study.call('devices.list')).map(({ id, addresses }) => `${id} ${addresses}`);
  for (const known of [thief.id, `:${peerPort}`])
    await expect.poll(async () => (await knownThere()).join()).toContain(known);
  const pcs = [study, home];
  const removed = pcs.map((pc) => {
    const pub = pc.withData((db) => String(db.get('SELECT public_key AS pub FROM devices WHERE self')?.pub));
    return thief.remove({ pub } as ScriptedDevice);
  });
  const links = await Promise.all(
    pcs.map(async (pc) => {
      const url = (await pc.call('devices.list')).find(({ self }) => self)?.addresses[0] ?? '';
      return Object.assign(new ScriptedDevice(url, thief.id), { keys: thief.keys, pub: thief.pub }).dial();
    }),
  );
  // The one that asks to come back has heard that the other is out.
  const first = { id: 1, method: 'company.state', params: { removed: removed.slice(1) } };
  links[0]?.send(JSON.stringify(first));
  for (const link of links) link.send(JSON.stringify({ ...first, id: 2, params: { removed } }));
  for (const pc of pcs) await expect.poll(() => pc.call('work.state')).toMatchObject({ removed: true });

  expect(await home.call('work.state')).toMatchObject({ overrules: 'Scripted' });
  const { disputed = [] } = (await home.call('devices.list')).find(({ id }) => id === thief.id) ?? {};
  expect(disputed).toMatchObject([{ name: 'Laptop' }]);
  await home.call('devices.revoke', { id: thief.id, back: disputed.map(({ id }) => id) });
  await home.stop();
  expect(await (await again(home)).call('work.state')).toMatchObject({ stopped: false });
  await expect.poll(() => study.call('work.state'), { timeout: 60_000 }).toMatchObject({ isBack: true });
});

test('a device that was removed hears it on a link of its own, in a form that older versions know', async () => {
  const { home, pc } = await company();
  const stolen = pc();
  await join(home, stolen, 1);
  await home.call('devices.revoke', { id: stolen.id });
  const link = await stolen.dial({ hears: 'removed' });
  const removed = [expect.objectContaining({ key: stolen.pub })];
  expect(await link.receive()).toMatchObject({ method: 'company.state', params: { removed } });
  await expect(link.receive()).rejects.toThrow('closed 4003');

  // Whoever only names its key gets nothing to hand on.
  const posing = await pc().dial({ pub: stolen.pub, hears: 'removed' });
  await expect(posing.receive()).rejects.toThrow('closed 4003 bad signature');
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
