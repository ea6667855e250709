import { join as joinPath } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ask, company, join } from './danas-company.ts';

const roles = async (home: RuntimeProcess) =>
  Object.fromEntries((await home.call('people.list')).map(({ name, role }) => [name, role]));

test('a PC makes nobody a CEO for whom its person may not, and keeps no right that its person has lost', async () => {
  const { home, pc } = await company();
  const [ann, bob, eve] = [pc(), pc(), pc()];
  await join(home, ann, { name: 'Ann' });
  const { id } = await ask(home, eve);
  const link = await ann.dial();
  const decision = { id, accept: true, newPerson: { name: 'Eve', role: 'ceo' } };
  expect(await link.call('remote.decide', decision)).toContain('Only a device of a CEO');

  await join(home, bob, { name: 'Bob', role: 'ceo' });
  expect(await roles(home)).toEqual({ Dana: 'ceo', Ann: 'member', Bob: 'ceo' });
  // Only a CEO's PC hears how busy the other is.
  const bobs = await bob.dial();
  expect(await bobs.call('ping')).toHaveProperty('load');
  const { id: person } = (await home.call('people.list')).find(({ name }) => name === 'Bob') ?? {};
  await home.call('people.save', { id: person, role: 'member' });
  expect(await bobs.call('ping')).not.toHaveProperty('load');
});

test('a removed device does not come back', async () => {
  const { home, pc } = await company();
  const [ann, bob] = [pc(), pc()];
  await join(home, ann, { name: 'Ann' });
  await join(home, bob, { name: 'Bob' });
  const link = await ann.dial();
  await link.call('ping');
  await home.call('devices.revoke', { id: ann.id });
  await expect(link.call('ping')).rejects.toThrow('closed 1000');

  const symbols = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
  const sameKey = ann.pub.slice(0, -1) + symbols[symbols.indexOf(ann.pub.at(-1) ?? '') + 1];
  for (const hello of [{}, { pub: sameKey }, { id: bob.id }, { id: 'dev_0123456789' }])
    await expect(ann.dial(hello).then((again) => again.call('ping'))).rejects.toThrow(/closed 400[03]/);
  for (const id of [ann.id, 'dev_0123456789']) {
    const renamed = Object.assign(pc(id), { keys: ann.keys, pub: ann.pub });
    expect(await join(home, renamed, { name: 'Zoe' })).toMatchObject({
      reason: expect.stringContaining('was removed'),
    });
  }
  const reason = expect.stringContaining('already belongs to a linked device');
  expect(await join(home, pc(bob.id), { name: 'Zoe' })).toMatchObject({ status: 'declined', reason });
  expect(await roles(home)).not.toHaveProperty('Zoe');
});

test('a PC that went down before it had its answer asks again and is in', async () => {
  const { home, pc } = await company();
  const ann = pc();
  const { asked, id } = await ask(home, ann);
  await home.call('remote.decide', { id, accept: true, newPerson: { name: 'Ann' } });
  const both = await Promise.all([ann.collect(asked), ann.cancel(asked), ann.collect(asked)]);
  expect(both[2]).toEqual(both[0]);

  expect(await join(home, ann, { name: 'Ann' })).toMatchObject({ status: 'accepted' });
  expect(await (await ann.dial()).call('ping')).toMatchObject({ ok: true });
  expect(await roles(home)).toEqual({ Dana: 'ceo', Ann: 'member' });
  expect(await join(home, ann, { name: 'Bob' })).toMatchObject({ reason: expect.stringContaining("as Ann's device") });
});

test('neither strangers nor a member’s PC keep another PC out, or end the runtime', async () => {
  const { home, url, pc } = await company();
  const [ann, bob] = [pc(), pc()];
  await join(home, ann, { name: 'Ann' });
  await join(home, bob, { name: 'Bob' });

  const strangers = [2, 2, 2, 2, 3, 3, 3, 3].map(
    (n) => new WebSocket(`${url.replace('http', 'ws')}/peer`, { localAddress: `127.0.1.${n}` }),
  );
  onTestFinished(() => strangers.forEach((socket) => void socket.on('error', () => {}).terminate()));
  await Promise.all(strangers.map((socket) => new Promise((resolve) => socket.once('open', resolve))));
  expect(await (await ann.dial()).call('ping')).toMatchObject({ ok: true });

  // It opens one link after another, and lets none of them close.
  for (let count = 0; count < 33; count++) {
    const link = await ann.dial();
    await link.call('ping');
    link.socket.pause();
    onTestFinished(() => link.socket.terminate());
  }
  const link = await bob.dial();
  const deep = `{"a":${'['.repeat(100_000)}${']'.repeat(100_000)}}`;
  for (let count = 0; count < 3; count++) expect(await link.call('ping', null, deep)).toMatchObject({ ok: true });
  expect(home.problems()).toEqual([]);
});

test('only a CEO’s PC works on another one, as a stranger to its agents and in its own transfers', async () => {
  const { home, pc } = await company();
  const [ann, bob, eve] = [pc(), pc(), pc()];
  await join(home, ann, { name: 'Ann' });
  for (const [device, name] of [[bob, 'Bob'] as const, [eve, 'Eve'] as const])
    await join(home, device, { name, role: 'ceo' });
  const members = await ann.dial();
  for (const method of ['tools.call', 'files.put', 'security.answer', 'system.update', 'computer.preview'])
    expect(await members.call(method, {})).toContain("An employee's PC does not run tools");

  const [bobs, eves] = [await bob.dial(), await eve.dial()];
  const chat = (await home.call('chats.list')).find(({ settings }) => settings.direct)!;
  const manager = { agentId: chat.members.find(({ kind }) => kind === 'agent')!.memberId, runId: 'run_1' };
  for (const [name, args] of [
    ['chat.read', { chatId: chat.id }],
    ['secrets.export', { path: 'out.csv' }],
    ['tools.call', { name: 'secrets.export', args: { path: 'out.csv' } }],
  ])
    expect(await bobs.call('tools.call', { ...manager, name, args })).toBe(`${name} takes no calls from other PCs.`);
  const asPerson = { ...manager, name: 'shell.exec', args: { command: 'ot chats' } };
  expect(await bobs.call('tools.call', asPerson)).toMatchObject({ isError: true });

  const id = '0f0e0d0c-0000-4000-8000-000000000000';
  const piece = { offset: 0, dataBase64: 'AAAA', last: true };
  expect(await bobs.call('files.put', { id, begin: { name: '../../x.bin', size: 3 } })).toMatchObject({ ok: true });
  expect(await eves.call('files.put', { id, ...piece })).toContain('no longer open here');
  expect(await eves.call('files.put', { id, abort: true })).toEqual({ ok: true });
  const path = joinPath(home.data, 'workspace', 'inbox', 'Scripted', 'x.bin');
  expect(await bobs.call('files.put', { id, ...piece })).toEqual({ ok: true, path });
  expect(await bobs.call('files.put', { id, begin: { name: 'x', size: 1e18 } })).toContain('free where it would land');
  expect(await bobs.call('computer.preview')).toContain('Not built yet');
  expect(await bobs.call('system.update')).toContain('without its app window');

  await home.call('settings.update', { security: { otherPcs: 'ask' } });
  const write = { ...manager, name: 'files.write', args: { path: 'a.md', content: 'A' } };
  const written = bobs.call('tools.call', write);
  const waiting = async () => (await home.call('security.requests'))[0];
  await expect.poll(waiting).toMatchObject({ summary: 'From Scripted: Run files.write' });
  expect(await eves.call('security.answer', { id: (await waiting())?.id, answer: 'once' })).toEqual({ ok: true });
  expect(await written).not.toHaveProperty('isError');
  expect(home.problems()).toEqual([]);
});
