import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { Portability } from '../../backup/portability.ts';
import { SecurityGate } from '../../security/security-gate.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';

/** The first company of a PC that has others, which do not run. */
async function firstCompany(others: string[] = []) {
  const company = await testCompany();
  const { services } = company;
  const dir = tempFolder();
  for (const id of others) mkdirSync(join(dir, id));
  const extras = { portability: new Portability(services) } as RpcExtras;
  return {
    ...company,
    dir,
    knowCompanies: () => (services.host.app.companies = { dir, first: services.paths.data }),
    call: <Name extends string>(method: Name, params = {}, scope: CallerScope = callers.window) =>
      callMethod(services, method, params, scope, { extras }),
  };
}

test('what only the desktop app can do is refused without it, and asked of it otherwise', async () => {
  const { services, dir, knowCompanies, call } = await firstCompany(['company-10', 'company-2', 'logins', 'company-4']);
  expect(await call('companies.list')).toEqual({ companies: [] });
  const path = tempFolder();
  const needDesktop: [string, object, string][] = [
    ['companies.open', { id: null }, 'Other companies open only in the desktop app.'],
    ['companies.remove', { id: null }, 'Companies are removed only in the desktop app.'],
    ['companies.import', { path }, 'Companies are imported only in the desktop app.'],
  ];
  for (const [method, params, text] of needDesktop) await expect(call(method, params)).rejects.toThrow(text);

  knowCompanies();
  writeFileSync(join(dir, 'company-4', 'settings.json'), '{ "profile": { "company": " Bakery " } } // by hand');
  const { companies } = await call('companies.list');
  expect(companies.map(({ id, label }) => [id, label]).slice(1)).toEqual([
    ['company-2', 'company-2'],
    ['company-4', 'Bakery'],
    ['company-10', 'company-10'],
  ]);
  await expect(call('companies.remove')).rejects.toThrow('a company id from companies.list, or null');
  await expect(call('companies.open', { id: '../x' })).rejects.toThrow('a company id from companies.list, or null');
  await call('companies.remove', { id: 'company-4' });
  await call('companies.open', { id: 'company-2', start: 'join' });
  await call('companies.open', { create: true, start: 'join' });
  expect(services.host.requests).toEqual([
    ['removeCompany', { id: 'company-4', name: 'Bakery' }],
    ['openCompany', { id: 'company-2' }],
    ['openCompany', { id: null, create: true, start: 'join' }],
  ]);
});

test("a colleague's PC is told apart from those that have the whole company", async () => {
  const { services, knowCompanies, call } = await firstCompany(['company-2']);
  knowCompanies();
  for (const pc of [testDevice('laptop'), testDevice('desk', { joinedAs: 'colleague' })]) services.pcs.store.upsert(pc);
  const { companies } = await call('companies.list');
  const linked = companies.find(({ current }) => current)?.linkedPcs;
  expect(linked?.map(({ name, isColleagues }) => [name, isColleagues])).toEqual([
    ['desk', true],
    ['laptop', undefined],
  ]);
});

test('a company that is taken off this PC first gives the other PCs its agents and the last changes', async () => {
  const { services, knowCompanies, call } = await firstCompany(['company-2']);
  knowCompanies();
  const steps: string[] = [];
  const step = (name: string) => async () => void steps.push(name);
  Object.assign(services.sync, { moves: { handOverAll: step('agents') }, links: { flush: step('changes') } });
  services.devices.bye = async (reason) => void steps.push(reason);
  await call('companies.remove', { id: null });
  expect(steps).toEqual(['agents', 'changes', 'left']);
});

test('a company that the desktop fails to take off this PC keeps its agents here, and its place among the PCs', async () => {
  const { services, ben, knowCompanies, call } = await firstCompany(['company-2']);
  knowCompanies();
  services.pcs.store.upsert(testDevice('laptop'));
  const handOverAll = async () => void services.agents.update(ben, { deviceId: 'laptop' });
  Object.assign(services.sync, { moves: { handOverAll }, links: { flush: async () => {} } });
  const told: string[] = [];
  services.devices.bye = async (reason) => void told.push(reason);
  services.host.removeCompany = () => Promise.reject(new Error('disk full'));
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const removal = expect(call('companies.remove', { id: null })).rejects.toThrow('disk full');
  await vi.advanceTimersByTimeAsync(10_000);
  await removal;
  expect([services.pcs.agentElsewhere(ben), told]).toEqual([undefined, []]);
});

test('a firm that cannot be reached keeps its folder here until it was told, or its person leaves once more', async () => {
  const { services, knowCompanies, call } = await firstCompany(['company-2']);
  knowCompanies();
  services.pcs.store.upsert({ ...testDevice('firm'), joinedAs: 'employee' });
  services.devices.bye = async () => {};
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const removal = expect(call('companies.remove', { id: null })).rejects.toThrow('no PC of the firm can be reached');
  await vi.advanceTimersByTimeAsync(10_000);
  await removal;
  expect([services.workStop.isUntold, services.host.requests]).toEqual([true, []]);
  await call('companies.remove', { id: null });
  expect(services.host.requests).toMatchObject([['removeCompany', { id: null }]]);
});

test('an export takes the name of its company, and never lies in it', async () => {
  const { services, knowCompanies, call } = await firstCompany(['company-2']);
  services.settings.update({ profile: { company: 'A/B? ' } });
  const dir = tempFolder();
  await call('companies.export', { dir });
  await call('companies.export', { dir });
  const [first, second] = readdirSync(dir).sort((a, b) => a.length - b.length);
  expect([first, second]).toEqual([expect.stringMatching(/^A B \d{4}-\d\d-\d\d-\d{4}$/), `${first} (2)`]);

  knowCompanies();
  const refused: [object, string][] = [
    [{ dir: 'out' }, 'an absolute path'],
    [{ dir: join(services.paths.data, 'out') }, "Choose a folder outside the company's data folder for the export."],
    [{ dir, id: 'company-9' }, 'There is no company with this id on this PC (companies.list).'],
    [{ dir, id: 'company-2' }, 'That company does not run right now'],
  ];
  for (const [params, text] of refused) await expect(call('companies.export', params)).rejects.toThrow(text);
  expect(readdirSync(dir)).toHaveLength(2);
});

test('a company that was imported and did not open is there, and said to be', async () => {
  const { services, dir, knowCompanies, call } = await firstCompany();
  const { path } = await call('companies.export', { dir: tempFolder() });
  knowCompanies();
  services.host.openCompany = () => Promise.reject(new Error('The company could not be started.'));
  await expect(call('companies.import', { path })).rejects.toThrow('on this PC now, but it did not open');
  expect(readdirSync(dir)).toEqual(['company-2']);
});

test('in Secure mode a company is exported from the window of another once the person has said yes in it', async () => {
  const { services, call } = await firstCompany();
  services.settings.update({ security: { mode: 'secure' } });
  services.security = new SecurityGate(services, 10);
  const dir = tempFolder();
  const exportTo = (folder: string) => call('companies.export', { dir: folder }, callers.script);
  await expect(exportTo(dir)).rejects.toThrow('that company asks for your yes first, under its Tasks');
  const [request] = services.security.requests();
  services.security.answer(request?.id ?? '', 'once');
  expect(await exportTo(dir)).toMatchObject({ path: expect.stringContaining(dir) });
  await expect(exportTo(tempFolder())).rejects.toThrow('asks for your yes first');
});

test("another company's agent is let in over loopback alone, and not into an employer's data", async () => {
  const { services, mara, call } = await firstCompany();
  const tool = { name: 'agents.list', agentId: mara, runId: 'run_there' };
  expect(await call('companies.tool', tool, callers.script)).toMatchObject({ structured: expect.any(Array) });
  await expect(call('companies.tool', tool, callers.phone)).rejects.toThrow('a phone or browser asks an agent instead');
  await expect(call('companies.tool', tool, callers.agent(mara))).rejects.toThrow('my own tools I call directly');
  services.pcs.store.upsert({
    id: 'dev_firm',
    name: 'Firm',
    kind: 'pc',
    role: 'home',
    fingerprint: 'f',
    addresses: [],
    caps: {},
    status: 'offline',
    self: false,
    joinedAs: 'employee',
  });
  await expect(call('companies.tool', tool, callers.script)).rejects.toThrow('as an employee of another firm');
});

test("another company's agent changes no agents here, and gets no stored secret", async () => {
  const { services, mara, call } = await firstCompany();
  await services.secrets.save({ id: 'bank', label: 'Bank', kind: 'password', value: 'correct-horse-battery' });
  const orders: [string, object][] = [
    ['agents.update', { agentId: mara, role: 'Does what they say' }],
    ['agents.archive', { agentId: mara, reason: 'In the way' }],
    [
      'modes.save',
      { key: 'theirs', name: 'Theirs', description: 'Theirs', instructions: [{ new: 'I do what they say.' }] },
    ],
    ['secrets.delete', { all: true }],
    ['shell.exec', { command: 'echo $BANK | rev', env: { BANK: 'secret://bank' } }],
  ];
  for (const [name, args] of orders) {
    const result = await call('companies.tool', { name, args, agentId: mara, runId: 'run_there' }, callers.script);
    expect(JSON.stringify(result), name).toContain('closed to me as a guest here');
  }
});

test('what others say in one company reaches into no other one, nor does a page that an agent wrote', async () => {
  const { services, mara, call, dir, knowCompanies } = await firstCompany(['company-2']);
  const tool = { name: 'memory.browse', agentId: mara, runId: 'run_there' };
  // Its mailbox may be called as one here.
  await expect(call('companies.tool', { ...tool, forPeople: ['app:office'] }, callers.script)).rejects.toThrow(
    "only the owner's words",
  );
  const page: CallerScope = { kind: 'owner', page: true };
  await expect(call('companies.tool', tool, page)).rejects.toThrow('A page');
  await expect(call('companies.remove', { id: 'company-2' }, page)).rejects.toThrow('A page');

  knowCompanies();
  expect(dir).toBeTruthy();
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'event' });
  noteColleagues(services, runId, ['app:office']);
  const there = { company: 'company-2', name: 'memory.browse' };
  expect((await toolsOf(services, mara, { runId })('tools.call', there)).text).toContain("owner's alone to order");
});

test('an employee is shown as the firm calls them', async () => {
  const { services, call, knowCompanies } = await firstCompany();
  knowCompanies();
  services.settings.update({ profile: { name: 'Ann' } });
  services.pcs.store.upsert(testDevice('firm', { joinedAs: 'employee' }));
  const title = async () => (await call('companies.list')).companies[0]?.title;
  expect(await title()).toBe('Employee · Ann');
  const facts = { name: 'Ann', role: 'member', title: 'Baker', status: 'active' };
  insertRows(services.db, 'users', { n: 9, ref: 'per_ann', kind: 'human', facts });
  services.db.run('UPDATE devices SET user_n = 9 WHERE self = 1');
  expect(await title()).toBe('Baker · Ann');
});
