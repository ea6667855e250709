import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ScriptedDevice } from './scripted-device.ts';
import { twoPcs } from './two-pcs.ts';

const otherPc = async (at: RuntimeProcess) => (await at.call('devices.list')).find(({ self }) => !self);

test('a PC joins by the company’s ID, works with it, and does not come back once it is removed', async () => {
  const [home, laptop] = await twoPcs();
  const { companyId = '' } = (await home.call('remote.state')).self;

  const joining = await laptop.call('remote.connect', { code: companyId, name: 'Ann' });
  const [request] = (await home.call('remote.state')).incoming;
  expect(request).toMatchObject({ kind: 'company', proposedName: 'Ann', code: joining.code });
  expect(joining.code).toMatch(/^\d{4}$/);
  await home.call('remote.decide', { id: request?.id, accept: true });
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).toBe('accepted');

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
  await expect.poll(asked).toMatchObject({ capability: 'otherPcs', summary: expect.stringContaining('files.write') });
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
    await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).not.toBe('waiting');
    return (await laptop.call('remote.state')).outgoing;
  };
  const newPerson = { name: 'Ann' };
  expect(await join(companyId, { newPerson })).toMatchObject({ status: 'accepted' });
  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 10_000 }).toBe('online');
  const { personId } = (await otherPc(home)) ?? {};
  expect(await home.call('people.list')).toContainEqual(expect.objectContaining({ id: personId, status: 'active' }));
  await expect(laptop.call('remote.newCompanyId')).rejects.toThrow('Only a device of a CEO');

  await home.call('people.revoke', { id: personId });
  await expect.poll(async () => (await otherPc(laptop))?.status).toBe('offline');
  await expect(laptop.call('remote.connect', { code: myId })).rejects.toThrow('in a company already');
});

test('through a member’s PC nobody comes in as a CEO or for another person, though a CEO decides', async () => {
  const [home, laptop] = await twoPcs();
  const { companyId = '' } = (await home.call('remote.state')).self;
  const waiting = async () => (await home.call('remote.state')).incoming[0];
  const newPerson = { name: 'Ann' };
  await laptop.call('remote.connect', { code: companyId });
  await home.call('remote.decide', { id: (await waiting())?.id, accept: true, newPerson });
  await expect.poll(async () => (await otherPc(laptop))?.status, { timeout: 15_000 }).toBe('online');

  const [self] = await laptop.call('devices.list');
  const newcomer = new ScriptedDevice(self?.addresses[0] ?? '');
  const asked = await newcomer.ask(companyId);
  await expect.poll(waiting).toMatchObject({ code: asked.code, via: { deviceId: self?.id } });
  expect((await laptop.call('remote.state')).incoming).toEqual([]);
  const request = { id: (await waiting())?.id, accept: true };
  await expect(home.call('remote.decide', { ...request, user: 1 })).rejects.toThrow('Only a device of that person');
  await home.call('remote.decide', { ...request, newPerson: { name: 'Eve', role: 'ceo' } });
  expect(await newcomer.collect(asked)).toMatchObject({ status: 'accepted' });
  expect(await laptop.call('people.list')).toContainEqual(expect.objectContaining({ name: 'Eve', role: 'member' }));
});
