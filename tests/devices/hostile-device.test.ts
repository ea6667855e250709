import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { join as joinPath } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { secondMs } from '../../common/time/durations.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ask, company, join } from './danas-company.ts';
import type { ScriptedDevice } from './scripted-device.ts';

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
  // It holds all of the company, which a member's PC may not.
  await expect(bobs.call('ping')).rejects.toThrow('closed 1000');
});

test('a PC gives its person no name that somebody else has', async () => {
  const { home, pc } = await company();
  const ann = pc();
  await join(home, ann, { name: 'Ann' });
  await home.call('people.save', { name: 'Bob' });
  const link = await ann.dial();
  for (const name of ['dana', 'B\u200bob'])
    expect(await link.call('people.name', { name, was: 'Ann' })).toContain('already');
  await link.call('people.name', { name: 'Anna', was: 'Ann' });
  expect(Object.keys(await roles(home))).toEqual(['Dana', 'Anna', 'Bob']);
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
  const [one, same] = await Promise.all([ann.collect(asked), ann.collect(asked)]);
  expect(same).toEqual(one);

  expect(await join(home, ann, { name: 'Ann' })).toMatchObject({ status: 'accepted' });
  expect(await (await ann.dial()).call('ping')).toMatchObject({ ok: true });
  expect(await roles(home)).toEqual({ Dana: 'ceo', Ann: 'member' });
  expect(await join(home, ann, { name: 'Bob' })).toMatchObject({ reason: expect.stringContaining("as Ann's device") });
});

test('a colleague’s PC gets nobody in by what it says of who asks there, and whom it lets in goes with it', async () => {
  const { home, pc } = await company();
  const [ann, eves, second] = [pc(), pc(), pc()];
  const { grant } = await join(home, ann, { name: 'Ann' });
  const { user } = (grant as { me: { user: number } }).me;
  const page = await home.connect();
  await page.subscribe('system');
  const link = await ann.dial();
  const request = { id: 'rr_0123456789abcdef', code: '1234', deviceId: eves.id, fingerprint: 'a'.repeat(64) };
  const shown = { kind: 'company', deviceKind: 'pc', name: 'Laptop', proposedName: 'Eve', hasPlace: true };
  const requests = [{ ...request, ...shown, expiresAt: Date.now() + 60_000 }];
  expect(await link.call('remote.requests', { at: Date.now(), requests })).toEqual({ ok: true });

  const at = { deviceId: ann.id, person: 'Ann' };
  const { incoming, strays } = await home.call('remote.state');
  expect({ incoming, strays }).toEqual({
    incoming: [],
    strays: [{ deviceKind: 'pc', name: 'Laptop', proposedName: 'Eve', at }],
  });
  const notice = { title: 'Eve’s PC asks at Ann’s PC', body: 'Enter the code again while this PC can be reached.' };
  await expect.poll(() => page.heard('notify')).toContainEqual(expect.objectContaining(notice));
  // It may ask for the owner's attention again and again, with names that it makes up.
  for (let time = 0; time < 40; time++) {
    await link.call('remote.requests', { at: Date.now(), requests: [] });
    await link.call('remote.requests', { at: Date.now(), requests: [{ ...requests[0], proposedName: `Eve ${time}` }] });
  }
  expect((await home.call('remote.state')).strays).toMatchObject([{ proposedName: 'Eve 39' }]);
  expect(page.heard('notify').filter((told) => JSON.stringify(told).includes('asks at Ann’s PC')).length).toBeLessThan(
    12,
  );
  const yes = { id: request.id, accept: true, newPerson: { name: 'Eve' } };
  for (const via of [ann.id, undefined])
    await expect(home.call('remote.decide', { ...yes, via })).rejects.toThrow('no longer open');

  const ping = (device: ScriptedDevice, row: object) =>
    device.dial({ rows: [row] }).then((theirs) => theirs.call('ping'));
  const eve = { n: 90, kind: 'human', name: 'Eve', role: 'member', ref: 'per_eve0000000000' };
  await expect(ping(eves, ann.vouchFor(eves, 90, eve))).rejects.toThrow('closed 4003');
  expect(await ping(second, ann.vouchFor(second, user))).toMatchObject({ ok: true });
  await home.call('people.revoke', { id: (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id });
  for (const device of [ann, eves, second])
    await expect(ping(device, ann.vouchFor(device, user))).rejects.toThrow('closed 4003');
  expect(await roles(home)).toEqual({ Dana: 'ceo', Ann: 'member' });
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

/** The runtime may open only a few hundred files more than it has open now. */
async function flood({ child: { pid } }: RuntimeProcess, url: string, from: (string | undefined)[]): Promise<void> {
  const open = readdirSync(`/proc/${pid}/fd`).length;
  execFileSync('prlimit', ['--pid', `${pid}`, `--nofile=${open + 400}:`]);
  // It reads its limit once a second.
  await sleep(secondMs);
  const { hostname: host, port } = new URL(url);
  const sockets = Array.from({ length: 1000 }, (_, n) =>
    connect({ host, port: Number(port), localAddress: from[n % from.length] }),
  );
  onTestFinished(() => sockets.forEach((socket) => void socket.destroy()));
  const settled = (socket: Socket) => new Promise((done) => socket.on('error', done).on('connect', done));
  await Promise.all(sockets.map(settled));
}

test('a flood of idle connections leaves the owner’s laptop its place, also behind the same router', async () => {
  const { home, url, pc } = await company();
  const laptop = pc();
  await join(home, laptop, 1);
  await flood(home, url, ['127.0.1.9', '127.0.0.1']);
  expect(await (await laptop.dial()).call('ping')).toMatchObject({ ok: true });
  expect(home.problems()).toEqual([]);
});

test('a flood of idle connections leaves the owner’s phone and the window here their pages', async () => {
  const home = await launchRuntime({ env: { OSTREL_TEST_LAN: '1' } });
  const { urls } = await home.call('pwa.enable', { enabled: true, bind: 'lan' });
  const url = urls.find((each) => !each.includes('localhost')) ?? '';
  await expect
    .poll(() =>
      fetch(url).then(
        ({ ok }) => ok,
        () => false,
      ),
    )
    .toBe(true);
  await flood(home, url, [undefined]);
  expect(await fetch(url)).toMatchObject({ ok: true });
  await flood(home, home.url, ['127.0.0.1']);
  expect(await (await home.connect()).call('session.info')).toMatchObject({ kind: 'owner' });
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
  // Three PCs are called so.
  const path = joinPath(home.data, 'workspace', 'inbox', 'Scripted · no. 3', 'x.bin');
  expect(await bobs.call('files.put', { id, ...piece })).toEqual({ ok: true, path });
  expect(await bobs.call('files.put', { id, begin: { name: 'x', size: 1e18 } })).toContain('free where it would land');
  expect(await bobs.call('computer.preview')).toContain('has no screen to use');
  expect(await bobs.call('system.update')).toContain('without its app window');

  await home.call('settings.update', { security: { otherPcs: 'ask' } });
  const write = { ...manager, name: 'files.write', args: { path: 'a.md', content: 'A' } };
  const written = bobs.call('tools.call', write);
  const waiting = async () => (await home.call('security.requests'))[0];
  await expect
    .poll(waiting)
    .toMatchObject({ agentName: expect.stringContaining('(Scripted · no. 3)'), summary: 'Write a.md' });
  expect(await eves.call('security.answer', { id: (await waiting())?.id, answer: 'once' })).toEqual({ ok: true });
  expect(await written).not.toHaveProperty('isError');
  expect(home.problems()).toEqual([]);
});
