import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { crashAndRestart, launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ScriptedDevice } from './scripted-device.ts';
import { joinAs, sayYes, twoPcs } from './two-pcs.ts';

const otherPc = async (at: RuntimeProcess) =>
  (await at.call('devices.list')).filter((device) => device.kind === 'pc').find(({ self }) => !self);

test('a PC joins by the company’s ID, works with it, and does not come back once it is removed', async () => {
  const [home, laptop] = await twoPcs();
  const { companyId = '' } = (await home.call('remote.state')).self;

  const joining = await laptop.call('remote.connect', { code: companyId, name: 'Ann' });
  const [request] = (await home.call('remote.state')).incoming;
  expect(request).toMatchObject({ kind: 'company', proposedName: 'Ann', code: joining.code });
  expect(joining.code).toMatch(/^\d{4}$/);
  await home.call('remote.decide', { id: request?.id, accept: true });
  await sayYes(laptop);

  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 10_000 }).toBe('online');
  expect(await otherPc(home)).toMatchObject({ userName: 'Ann', personId: expect.stringMatching(/^per_/) });
  expect(await otherPc(laptop)).toMatchObject({ status: 'online', joinedAs: 'employee' });
  expect((await home.call('system.info')).peer).toMatchObject({ status: 'open', addresses: [expect.any(String)] });
  expect((await laptop.call('remote.state')).self).toMatchObject({ companyId, device: 2 });

  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const { id: chatId } = await home.call('chats.direct', { memberId: agentId });
  const calls = {
    'devices.list': {},
    'files.write': { device: 2, path: 'hello.md', content: 'From home' },
    'devices.send_file': { to: 2, path: 'film.mp4' },
  };
  writeFileSync(join(home.data, 'workspace', 'film.mp4'), Buffer.alloc(3_000_000, 1));
  const body = Object.entries(calls).map(([name, args]) => `[[tool:${name} ${JSON.stringify(args)}]]`);
  await home.call('messages.send', { conversationId: chatId, body: body.join(' ') });
  // It is Ann's PC, and she allows it for good.
  const asked = async () => (await laptop.call('security.requests'))[0];
  await expect.poll(asked).toMatchObject({ capability: 'otherPcs', summary: expect.stringContaining('hello.md') });
  await laptop.call('security.answer', { id: (await asked())?.id, answer: 'setting' });
  // Both see the same disk, so the folder that it comes from is there too.
  const arrived = join(home.data, 'workspace', 'film (2).mp4');
  await expect.poll(() => existsSync(arrived), { timeout: 15_000 }).toBe(true);
  expect(readFileSync(join(laptop.data, 'workspace', 'hello.md'), 'utf8')).toBe('From home');

  await home.call('devices.revoke', { id: (await otherPc(home))?.id });
  await expect.poll(async () => (await otherPc(laptop))?.status).toBe('offline');
  expect(await otherPc(home)).toBeUndefined();
  expect([...home.problems(), ...laptop.problems()]).toEqual([]);
});

test('who loses their place in the company loses the links of their PCs, and nobody else does', async () => {
  const [home, laptop] = await twoPcs();
  const { myId, companyId } = (await home.call('remote.state')).self;
  const join = async (code = '', decision = {}) => {
    await laptop.call('remote.connect', { code, name: '' });
    const [request] = (await home.call('remote.state')).incoming;
    await home.call('remote.decide', { id: request?.id, accept: true, name: '', ...decision });
    await sayYes(laptop);
    return (await laptop.call('remote.state')).outgoing;
  };
  const newPerson = { name: 'Ann' };
  await laptop.call('remote.connect', { code: companyId });
  await home.call('remote.decide', { id: (await home.call('remote.state')).incoming[0]?.id, accept: true, newPerson });
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).toBe('compare');
  await laptop.call('remote.cancel');
  await expect.poll(async () => (await home.call('people.list')).map(({ name }) => name)).toEqual(['Dana']);

  expect(await join(companyId, { newPerson })).toMatchObject({ status: 'accepted' });
  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 10_000 }).toBe('online');
  const { personId } = (await otherPc(home)) ?? {};
  expect(await home.call('people.list')).toContainEqual(expect.objectContaining({ id: personId, status: 'active' }));
  await expect(laptop.call('remote.newCompanyId')).rejects.toThrow('Only a device of a CEO');

  await laptop.call('tasks.create', { title: 'Of her own' });
  await home.call('people.revoke', { id: personId });
  await expect.poll(async () => (await otherPc(laptop))?.status).toBe('offline');

  // A member's own things never become the owner's, though the owner lets the PC in as one of theirs.
  await laptop.call('remote.connect', { code: myId });
  await home.call('remote.decide', { id: (await home.call('remote.state')).incoming[0]?.id, accept: true, name: '' });
  await expect
    .poll(async () => (await laptop.call('remote.state')).outgoing)
    .toMatchObject({ status: 'failed', reason: expect.stringContaining('another place in the company') });
  await expect.poll(async () => (await home.call('devices.list')).filter(({ self }) => !self)).toEqual([]);
});

test('a member’s PC lets in that member’s own devices, and nobody new', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  await expect.poll(async () => (await otherPc(anns))?.status, { timeout: 15_000 }).toBe('online');
  const { companyId = '', myId = '' } = (await anns.call('remote.state')).self;
  const url = (await anns.call('devices.list')).find(({ self }) => self)?.addresses[0] ?? '';
  await expect(new ScriptedDevice(url).ask(companyId)).rejects.toThrow('lets in nobody new');

  const phone = new ScriptedDevice(url, undefined, 'phone');
  const asked = await phone.ask(myId);
  const [request] = (await anns.call('remote.state')).incoming;
  expect(request).toMatchObject({ kind: 'personal', code: asked.code });
  expect((await home.call('remote.state')).strays).toBeUndefined();
  await anns.call('remote.decide', { id: request?.id, accept: true });
  expect(await phone.collect(asked)).toMatchObject({ status: 'accepted' });
  const seen = async () => (await home.call('devices.list')).find(({ id }) => id === phone.id);
  await expect.poll(seen, { timeout: 15_000 }).toMatchObject({ userName: 'Ann' });
});

test('a PC that a company has taken in gives it nothing before its person’s yes, and a no or a crash ends it', async () => {
  const [home, laptop] = await twoPcs();
  const { myId = '' } = (await home.call('remote.state')).self;
  const outgoing = async () => (await laptop.call('remote.state')).outgoing;
  const takeIn = async () => {
    const { code } = await laptop.call('remote.connect', { code: myId });
    const [request] = (await home.call('remote.state')).incoming;
    await home.call('remote.decide', { id: request?.id, accept: true });
    const seen = { status: 'compare', code, company: "Dana's firm", person: 'Dana' };
    await expect.poll(outgoing).toMatchObject(seen);
  };
  const before = (await laptop.call('remote.state')).self;
  await takeIn();
  expect((await laptop.call('remote.state')).self).toEqual(before);
  expect(await otherPc(laptop)).toBeUndefined();
  await laptop.call('remote.cancel');
  await expect.poll(() => otherPc(home)).toBeUndefined();

  await takeIn();
  const again = await crashAndRestart(laptop);
  expect((await again.call('remote.state')).self.companyId).toBe(before.companyId);
  expect(await otherPc(again)).toBeUndefined();
});

test('a company’s PC that goes down before the new one’s person says yes knows it when it is back', async () => {
  const [home, laptop] = await twoPcs();
  const [{ addresses = [] } = {}] = await home.call('devices.list');
  await home.call('settings.update', { devices: { peerPort: Number(new URL(addresses[0] ?? '').port) } });
  const { myId = '' } = (await home.call('remote.state')).self;
  await laptop.call('remote.connect', { code: myId });
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id, accept: true });
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).toBe('compare');

  await home.stop('SIGKILL');
  const again = await launchRuntime({ data: home.data, port: home.port, peer: 'lan' });
  await sayYes(laptop);
  for (const each of [again, laptop])
    await expect.poll(async () => (await otherPc(each))?.status, { timeout: 15_000 }).toBe('online');
});

test('the owner’s PC that came in as a colleague’s becomes the owner’s, as long as nothing of its own lies there', async () => {
  const [home, laptop] = await twoPcs();
  await joinAs('member', home, laptop, 'Dana');
  await expect.poll(() => otherPc(laptop), { timeout: 15_000 }).toMatchObject({ status: 'online' });
  const { id } = await laptop.call('tasks.create', { title: 'Of a colleague' });
  const { myId = '' } = (await home.call('remote.state')).self;
  await expect(laptop.call('remote.connect', { code: myId })).rejects.toThrow('in a company already');
  await laptop.call('tasks.delete', { id });

  await joinAs('owner', home, laptop);
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).toBe('accepted');
  await laptop.stop();
  const anew = await launchRuntime({ data: laptop.data, env: laptop.env, peer: 'lan' });
  for (const pc of [home, anew])
    await expect.poll(() => otherPc(pc), { timeout: 30_000 }).toMatchObject({ status: 'online', userName: 'Dana' });
  expect((await otherPc(anew))?.joinedAs).toBeUndefined();
  const { id: chatId } = await home.call('chats.create', { title: 'Private', agentIds: [] });
  await expect.poll(async () => (await anew.call('chats.list')).map((chat) => chat.id)).toContain(chatId);
  expect((await home.call('people.list')).filter(({ status }) => status !== 'revoked')).toMatchObject([
    { owner: true },
  ]);
});
