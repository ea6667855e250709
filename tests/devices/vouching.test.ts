import { existsSync, readFileSync } from 'node:fs';
import { join as joinPath } from 'node:path';
import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ask, company, join } from './danas-company.ts';
import type { ScriptedDevice, ScriptedLink } from './scripted-device.ts';

const listed = async (home: RuntimeProcess, { id }: ScriptedDevice) =>
  (await home.call('devices.list')).find((device) => device.id === id);
const isOut = (device: ScriptedDevice, hello: object = {}) =>
  expect(device.dial({ ...hello }).then((link) => link.call('ping'))).rejects.toThrow('closed 4003');
const isIn = async (device: ScriptedDevice, hello: object = {}) =>
  expect(await (await device.dial({ ...hello })).call('ping')).toMatchObject({ ok: true });

/** What the other side calls until it has answered this call. */
async function heardUntil(link: ScriptedLink, call: object): Promise<unknown[]> {
  const heard: unknown[] = [];
  link.send(JSON.stringify({ id: 999, params: null, ...call }));
  for (;;) {
    const message = await link.receive();
    if (message.id === 999 && !message.method) return heard;
    heard.push(message.method);
  }
}

test('a colleague’s PC neither hears of newcomers nor accepts them, and adds a few devices of its person', async () => {
  const { home, pc, phone } = await company();
  const [ann, thief] = [pc(), pc()];
  const { grant } = await join(home, ann, { name: 'Ann' });
  const { user } = (grant as { me: { user: number } }).me;
  const link = await ann.dial();
  await link.call('ping');

  const { asked, id } = await ask(home, thief);
  expect(await heardUntil(link, { method: 'ping' })).not.toContain('remote.requests');
  for (const decision of [{ accept: true, user }, { accept: true, newPerson: { name: 'Eve' } }, { accept: false }])
    expect(await link.call('remote.decide', { id, ...decision })).toContain('by My ID');
  await home.call('remote.decide', { id, accept: false });
  expect(await thief.collect(asked)).toMatchObject({ status: 'declined' });
  const eve = { n: 90, kind: 'human', name: 'Eve', role: 'member', ref: 'per_eve0000000000' };
  await isOut(thief, { rows: [ann.vouchFor(thief, 90, eve)] });
  expect((await home.call('people.list')).map(({ name }) => name)).toEqual(['Dana', 'Ann']);

  const anns = Array.from({ length: 20 }, phone);
  for (const [at, one] of anns.entries()) {
    const dialled = one.dial({ rows: [ann.vouchFor(one, user)] }).then((each) => each.call('session.info'));
    if (at === 19) await expect(dialled).rejects.toThrow('closed 4003');
    else await dialled;
  }
});

test('the owner hears of whatever a stolen laptop lets in, and may remove it along with the laptop', async () => {
  const { home, pc, phone } = await company();
  const [stolen, danas, thief, honest, last] = [pc(), phone(), pc(), pc(), pc()];
  await join(home, stolen, 1);
  await join(home, danas, 1);
  const page = await home.connect();
  await page.subscribe('system');

  await isOut(thief, { rows: [danas.vouchFor(thief, 1)] });
  await isIn(thief, { rows: [stolen.vouchFor(thief, 1)] });
  await expect
    .poll(() => page.heard('notify'))
    .toContainEqual(
      expect.objectContaining({
        title: 'Scripted pc is now in the company',
        body: expect.stringMatching(/through Scripted .* Remove it in Settings › Devices/),
      }),
    );
  const eve = { n: 90, kind: 'human', name: 'Eve', role: 'member', ref: 'per_eve0000000000' };
  await isIn(honest, { rows: [stolen.vouchFor(honest, 1)] });
  await isIn(last, { rows: [thief.vouchFor(last, 90, eve)] });

  await home.call('devices.revoke', { id: stolen.id, also: [thief.id, last.id] });
  for (const device of [stolen, thief, last]) await isOut(device, { rows: [honest.vouchFor(device, 1)] });
  await isIn(honest);
  expect(await home.call('people.list')).toContainEqual(expect.objectContaining({ name: 'Eve', status: 'revoked' }));
});

test('whomever a stolen laptop names for what it lets in, that goes with it', async () => {
  const { home, pc } = await company();
  const [stolen, byLists, byUnits] = [pc(), pc(), pc()];
  await join(home, stolen, 1);
  const link = await stolen.dial();
  const known = (await link.call('sync.lists', { users: [], devices: [] })) as { devices: object[] };
  const entry = { user: 1, kind: 'pc', name: 'Thief', addedAt: 1, addedBy: 1, commOnly: false };
  const first = { ...entry, n: 3, key: byLists.pub, ref: byLists.id };
  await link.call('sync.lists', { ...known, devices: [...known.devices, first] });
  const told = { ...entry, n: 4, key: byUnits.pub, ref: byUnits.id };
  const units = [told, first].map((s, at) => ({ k: 'devices', id: `${s.n}`, v: `1.2.${at + 5}`, at: Date.now(), s }));
  await link.call('sync.units', { units });
  for (const device of [byLists, byUnits]) {
    await isIn(device);
    expect(await listed(home, device)).toMatchObject({ addedBy: 2 });
  }
  await home.call('devices.revoke', { id: stolen.id, also: [byLists.id, byUnits.id] });
  for (const device of [stolen, byLists, byUnits]) await isOut(device);
});

test('the owner hears what a laptop leaves behind that goes of itself', async () => {
  const { home, pc } = await company();
  const [stolen, thief] = [pc(), pc()];
  await join(home, stolen, 1);
  await isIn(thief, { rows: [stolen.vouchFor(thief, 1)] });
  const page = await home.connect();
  await page.subscribe('system');
  await (await stolen.dial()).call('device.bye', { reason: 'left' });
  const body = expect.stringContaining("came: Scripted pc (Dana's). Remove what");
  await expect.poll(() => page.heard('notify')).toContainEqual(expect.objectContaining({ body }));
});

test('what a removed device let in unheard is out with it, until somebody who is in vouches for it', async () => {
  const { home, pc } = await company();
  const [stolen, laptop, known, unheard] = [pc(), pc(), pc(), pc()];
  await join(home, stolen, 1);
  await join(home, laptop, 1);
  for (const device of [known, unheard]) await isIn(device, { rows: [stolen.vouchFor(device, 1)] });

  // Dana removes it at her laptop, which has never met the last one.
  const link = await laptop.dial();
  await link.call('company.state', { removed: [laptop.remove(stolen, [known])] });
  await isIn(known);
  await isOut(unheard);
  await isOut(unheard, { rows: [stolen.vouchFor(unheard, 1)] });
  await isIn(unheard, { rows: [laptop.vouchFor(unheard, 1)] });
  expect(await listed(home, stolen)).toBeUndefined();
});

test('a second CEO’s phone removes nobody, and the owner hears whom a former CEO had let in', async () => {
  const { home, pc, phone } = await company();
  const [ann, bob, danas, bobs, thief] = [pc(), pc(), phone(), phone(), pc()];
  await join(home, ann, { name: 'Ann' });
  const { grant } = await join(home, bob, { name: 'Bob', role: 'ceo' });
  await join(home, danas, 1);
  await join(home, bobs, (grant as { me: { user: number } }).me.user);
  // Any colleague's PC may bring its word.
  await (await ann.dial()).call('company.state', { removed: [bobs.remove(danas)] });
  expect(await (await danas.dial()).call('session.info')).toMatchObject({ kind: 'device' });

  await isIn(thief, { rows: [bob.vouchFor(thief, 1)] });
  const page = await home.connect();
  await page.subscribe('system');
  const { id } = (await home.call('people.list')).find(({ name }) => name === 'Bob') ?? {};
  await home.call('people.save', { id, role: 'member' });
  const body = expect.stringContaining("Through Bob came: Scripted pc (Dana's).");
  await expect.poll(() => page.heard('notify')).toContainEqual(expect.objectContaining({ body }));
});

test('what a removed PC still runs here ends, though it had dropped its link or given two calls one id', async () => {
  const { home, pc } = await company();
  const [agent] = await home.call('agents.list');
  const hides = [
    async (link: ScriptedLink, id: string) => {
      link.socket.terminate();
      await expect
        .poll(async () => (await home.call('devices.list')).find((each) => each.id === id)?.status)
        .toBe('offline');
    },
    async (link: ScriptedLink) => void (await heardUntil(link, { method: 'ping' })),
  ];
  for (const hide of hides) {
    const thief = pc();
    await join(home, thief, 1);
    const link = await thief.dial();
    const file = joinPath(home.data, `${thief.id}.pid`);
    const args = { command: `echo $$ > '${file}'; exec sleep 600` };
    const params = { name: 'shell.exec', args, agentId: agent?.id, runId: 'run_1' };
    link.send(JSON.stringify({ id: 999, method: 'tools.call', params }));
    const pid = () => existsSync(file) && readFileSync(file, 'utf8').trim();
    await expect.poll(pid).toMatch(/^\d+$/);
    await hide(link, thief.id);
    await home.call('devices.revoke', { id: thief.id });
    await expect.poll(() => existsSync(`/proc/${pid()}`), { timeout: 10_000 }).toBe(false);
  }
});

test('a colleague’s PC that sends millions of values at once loses its link before they are read', async () => {
  const { home, pc } = await company();
  const ann = pc();
  await join(home, ann, { name: 'Ann' });
  const link = await ann.dial();
  await link.call('ping');
  // Parsed, each would take the runtime seconds.
  link.send(`[${'{},'.repeat(2_790_000)}{}]`);
  await expect(link.call('ping')).rejects.toThrow('closed 1000');
  expect(await (await ann.dial()).call('ping')).toMatchObject({ ok: true });
  expect(home.problems()).toEqual([]);
});
