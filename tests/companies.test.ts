import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { SecurityRequestView } from '../common/records/security-request.ts';
import { FakeHost } from '../fakes/fake-host.ts';
import { lockCompany } from '../runtime/start/lock-company.ts';
import { startRuntime } from '../runtime/start/start-runtime.ts';
import { resourcesDir } from '../scripts/folders.ts';
import { callers, callMethod } from './support/call-method.ts';
import { toolsOf } from './support/call-tool.ts';
import { desktopOptions } from './support/desktop-options.ts';
import { launchRuntime } from './support/runtime.ts';
import { tempFolder } from './support/temp-folder.ts';

/** The first company of a PC, under a desktop app, and the bakery beside it, both running. */
async function twoCompanies() {
  const root = tempFolder();
  const companies = { dir: join(root, 'companies'), first: join(root, 'Studio') };
  const bakery = await launchRuntime({ data: join(companies.dir, 'company-2') });
  await bakery.call('settings.update', { profile: { company: 'Bakery' } });
  const host = new FakeHost({ dataDir: companies.first, resourcesDir, companies });
  const { services, page } = await startCompany(host);
  const agent = services.agents.list()[0]!;
  return { root, companies, bakery, host, agent, page, call: toolsOf(services, agent.id) };
}

async function startCompany(host: FakeHost) {
  const { services, network, shutdown } = await startRuntime(desktopOptions(host));
  onTestFinished(() => shutdown('quit'));
  const { extras } = network;
  const page = <Name extends string>(method: Name, params = {}) =>
    callMethod(services, method, params, callers.window, { extras });
  return { services, page };
}

test('a command in a company that trusts its agents is asked about in the one where it begins', async () => {
  const { bakery, page, call } = await twoCompanies();
  await page('settings.update', { security: { mode: 'secure' } });
  const there = (name: string, args = {}) => call('tools.call', { name, args, company: 'Bakery' });
  const requests = async () => (await page('security.requests')) as SecurityRequestView[];
  const ran = there('shell.exec', { command: 'echo hi' });
  await expect
    .poll(requests)
    .toMatchObject([{ capability: 'commands', summary: 'In the company Bakery: Run echo hi' }]);
  await page('security.answer', { id: (await requests())[0]?.id, answer: 'once' });
  expect((await ran).text).toContain('hi\n');

  // What a page would do with a script, no gate could ask about.
  expect((await there('browser.eval', { expression: 'document.title' })).text).toContain('I read with browser.find');

  // A path from a workspace means that of the other company.
  const read = there('files.read', { path: 'diary.md' });
  await expect.poll(requests).toMatchObject([{ capability: 'read', summary: 'In the company Bakery: Read diary.md' }]);
  await page('security.answer', { id: (await requests())[0]?.id, answer: 'decline' });
  expect((await read).text).toContain('BLOCKED');
  expect(await bakery.call('security.requests')).toEqual([]);
});

test("an agent works in another company of the PC as a guest, under that company's rules", async () => {
  const { bakery, agent, page, call } = await twoCompanies();
  const there = (name: string, args = {}, company = 'Bakery') => call('tools.call', { name, args, company });
  expect(await page('companies.list', { facts: true })).toMatchObject({
    companies: [
      { id: null, label: 'Studio', current: true, role: 'owner' },
      { id: 'company-2', label: 'Bakery', current: false, running: true },
    ],
  });

  const [baker] = await bakery.call('agents.list');
  expect(agent.id).toBe(baker?.id);
  // Its id is that of an agent there, whose chats it must not see.
  expect(await bakery.call('chats.list')).not.toEqual([]);
  expect((await there('chat.list')).text).toBe('[]');
  await there('tasks.add', { title: 'Bake', for: baker?.id, doneWhen: 'There is bread' });
  expect(await bakery.call('tasks.list')).toMatchObject([
    { title: 'Bake', createdBy: expect.stringMatching(`^ext:api:.*:${agent.name}-Studio$`) },
  ]);
  expect((await there('tasks.remind', { text: 'Look', at: '2099-01-01T10:00' })).text).toContain('My notes reach me');
  expect((await there('tools.call', { name: 'agents.list', company: 'company-2' })).isError).toBe(true);
  expect((await there('agents.list', {}, 'Studio')).text).toContain('the company I work in');

  await bakery.call('settings.update', { security: { mode: 'secure' } });
  const said = there('shell.exec', { command: 'echo hi' });
  const requests = () => bakery.call('security.requests');
  await expect.poll(requests).toMatchObject([{ agentName: `${agent.name} (Studio)`, summary: 'Run echo hi' }]);
  await bakery.call('security.answer', { id: (await requests())[0]?.id, answer: 'once' });
  expect((await said).text).toContain('hi\n');

  const cutOff = there('shell.exec', { command: 'echo ho' });
  await expect.poll(requests).toHaveLength(1);
  await bakery.stop('SIGKILL');
  expect((await cutOff).effect).toEqual({ status: 'unknown' });
  const { text, effect } = await there('agents.list');
  expect([text, effect]).toEqual([expect.stringContaining('so nothing ran there.'), undefined]);
  expect(await page('companies.list', { facts: true })).toMatchObject({ companies: [{}, { running: false }] });
  // The guest's run was cut off, and there is nobody to tell.
  const again = await launchRuntime({ data: bakery.data });
  expect(again.problems()).toEqual([]);
});

test('whoever stops all agent work in one window stops that of the other companies, too', async () => {
  const { bakery, page } = await twoCompanies();
  const isStopped = async () => (await bakery.call('work.state')).stopped;
  expect(await page('work.stop')).toMatchObject({ stopped: true, alsoStopped: ['Bakery'] });
  expect(await isStopped()).toBe(true);
  await page('work.resume');
  expect(await isStopped()).toBe(true);

  // An agent of one company stops no other.
  await bakery.call('work.resume');
  await bakery.call('work.stop', {}, bakery.launchToken);
  expect(await page('work.state')).toMatchObject({ stopped: false });
});

test('a company that sleeps through the stop finds it when it wakes, unless the work was resumed before', async () => {
  const { bakery, page } = await twoCompanies();
  const wakesStopped = async () => {
    const woken = await launchRuntime({ data: bakery.data });
    const { stopped } = await woken.call('work.state');
    await woken.call('work.resume');
    await woken.stop();
    return stopped;
  };
  await bakery.stop();
  await page('work.stop');
  expect(await wakesStopped()).toBe(true);
  expect(await wakesStopped()).toBe(false);
  await page('work.stop');
  await page('work.resume');
  expect(await wakesStopped()).toBe(false);
});

test('a company is exported with its secrets and opened again as a new one', async () => {
  const { root, companies, bakery, host, page } = await twoCompanies();
  const value = 'correct-horse-battery-9';
  await bakery.call('secrets.save', { id: 'bank', label: 'Bank', kind: 'password', value });
  await bakery.call('secrets.saveGroup', {
    label: 'Alarm',
    kind: 'other',
    fields: [{ field: 'code', kind: 'text', value: '4711' }],
  });
  const out = join(root, 'out');
  const exportBakery = async () => {
    const exported = page('companies.export', { id: 'company-2', dir: out });
    // Whoever holds the launch token could ask for it, so the person is asked where the passwords are.
    const requests = () => bakery.call('security.requests');
    await expect.poll(requests).toMatchObject([{ agentName: 'Another company on this PC', onceOnly: true }]);
    await bakery.call('security.answer', { id: (await requests())[0]?.id, answer: 'once' });
    return exported;
  };
  const { path, ...made } = await exportBakery();
  expect(made).toMatchObject({ secrets: 1, secretsLeft: 1 });
  await exportBakery();
  expect(readdirSync(out)).toHaveLength(2);

  await expect(page('companies.import', { path: out })).rejects.toThrow('This is not a complete Tamsel backup');
  expect(readdirSync(companies.dir)).not.toContain('company-3');
  expect(await page('companies.import', { path: join(path, 'manifest.json') })).toEqual({ ok: true, id: 'company-3' });
  expect(host.requests).toContainEqual(['openCompany', { id: 'company-3' }]);

  const dataDir = join(companies.dir, 'company-3');
  // As a company does that runs in a process of its own.
  const lock = lockCompany(dataDir);
  onTestFinished(() => lock.close());
  const copy = await startCompany(new FakeHost({ dataDir, resourcesDir, companies }));
  expect((await copy.page('system.info')).notice?.text).toContain(`import ${path}/secrets.csv in Settings › Secrets`);
  const { companies: found } = await page('companies.list', { facts: true });
  expect(found.at(-1)).toMatchObject({ id: 'company-3', label: 'Bakery', running: true, role: 'owner', linkedPcs: [] });
});
