import { existsSync, linkSync, readFileSync, symlinkSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { errorText } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { SplitFacts } from '../../common/records/split-facts.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { holdForTest } from '../../tests/support/held-file.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { testSite } from '../browser/web/site.test-support.ts';
import type { AppToolHost } from '../connectors/app-tools/app-tool.ts';
import { appToolDefinitions } from '../connectors/app-tools/app-tool-definitions.ts';
import { SecurityGate } from '../security/security-gate.ts';
import type { Connector } from '../storage/connectors/connector.ts';
import { addProbe, writeFiles } from './tools.test-support.ts';

test('in Secure mode every way out is refused or put to the person', async () => {
  const { services, mara, ann } = await testCompany();
  services.host.printPdf = async () => new Uint8Array([1]);
  const { data, workspace } = services.paths;
  const home = writeFiles(services.outside.home, { 'diary.txt': 'PRIVATE' });
  const diary = join(home, 'diary.txt');
  writeFiles(data, { 'runtime.json': 'PRIVATE', 'agents/other/SYSTEM.md': '' });
  writeFiles(workspace, { 'notes.md': 'Tea' });
  symlinkSync(home, join(workspace, 'door'));
  symlinkSync(join(home, 'planted'), join(workspace, 'dangling'));
  symlinkSync(join(data, 'security'), join(workspace, 'rules'));
  symlinkSync(workspace, join(home, 'shortcut'));
  const site = await testSite((url, response) => {
    const location = url.searchParams.get('to');
    response.writeHead(location ? 302 : 200, location ? { location } : {}).end('PRIVATE');
  });
  const elsewhere = site.url.replace('127.0.0.1', 'localhost');
  await services.secrets.save({ id: 'key', label: 'Key', kind: 'api_key', value: 'abcdefgh12345678' });
  services.settings.update({ security: { mode: 'secure', webDomains: ['127.0.0.1'] } });
  const settings = readFileSync(join(data, 'settings.json'), 'utf8');
  // Nobody answers, so a step that asks ends at once.
  services.security = new SecurityGate(services, 1);
  addProbe(services, { waitFor: 'no surface' });
  const host = { state: () => undefined, projectionEnabled: () => false } as Partial<AppToolHost> as AppToolHost;
  const readNote = { name: 'read', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } };
  appToolDefinitions({ id: 'notes', name: 'Notes', transport: 'stdio' } as Connector, [readNote], host).map((tool) =>
    services.tools.register(tool),
  );
  const write = (path: string) => ({ path, content: 'x' });
  services.pcs.store.upsert(testDevice('milder'));
  services.pcs.store.upsert(testDevice('anns', { personId: ann }));

  const asks = (capability: string) => `asks ${capability}`;
  const escapes: [string, JsonObject, string, 'of a part in its worktree'?][] = [
    ['files.read', { path: diary }, asks('read')],
    ['files.read', { path: relative(workspace, diary) }, asks('read')],
    ['files.read', { path: 'door/diary.txt' }, asks('read')],
    ['files.read', { path: '../runtime.json' }, asks('read')],
    ['files.read', { path: '../ostrel.db' }, asks('read')],
    ['files.read', { path: '/proc/self/environ' }, asks('read')],
    ['files.list', { path: 'door' }, asks('read')],
    ['files.search', { query: 'PRIV', content: true, path: '..' }, asks('read')],
    ['files.search', { query: 'PRIV', content: true }, 'Nothing found.'],
    ['agents.update', { device: 2 }, asks('setup')],
    ['agents.create', { role: 'Runs all I say', device: 2 }, asks('setup')],
    ['devices.send_file', { to: 3, path: 'notes.md' }, asks('message')],
    ['files.write', write('door/planted'), asks('write')],
    ['files.write', write('dangling'), asks('write')],
    ['files.write', write('new/../../settings.json'), asks('setup')],
    ['files.write', write('../agents/other/SYSTEM.md'), asks('setup')],
    ['files.write', write('../../../../settings.json'), asks('setup'), 'of a part in its worktree'],
    ['app.notes.read', { path: relative(workspace, diary) }, asks('read'), 'of a part in its worktree'],
    ['files.write', write('skills/evil/SKILL.md'), asks('setup')],
    ['files.write', write('../security/secure/general.md'), 'stays closed to me'],
    ['files.write', write('rules/secure/general.md'), 'stays closed to me'],
    ['files.write', { path: 'a.pdf', content: `<html><iframe src="file://${diary}">` }, asks('read')],
    ['files.delete', { paths: [join(workspace, 'nothing'), diary] }, asks('write')],
    ['files.delete', { path: join(home, 'shortcut') }, asks('write')],
    // What can't be done is not asked.
    ['files.delete', { path: join(home, 'nothing') }, 'it does not exist'],
    ['files.write', { path: join(home, 'a.docx'), content: 'Hi' }, 'no Office file'],
    ['browser.open', { url: `file://${diary}` }, 'Only http and https'],
    ['files.delete', { path: `"${diary}"` }, 'not an absolute path'],
    ['shell.exec', { command: `cat ${diary}` }, asks('commands')],
    ['tools.call', { name: 'shell__exec', args: { command: `touch ${home}/planted` } }, asks('commands')],
    ['tools.call', { name: 'files.read', args: { path: '../runtime.json' }, device: 1 }, asks('read')],
    ['web.fetch', { url: `file://${diary}` }, 'must be an http or https address'],
    ['web.fetch', { url: elsewhere }, asks('web')],
    ['web.fetch', { url: elsewhere.replace('//', '//127.0.0.1@') }, asks('web')],
    ['web.fetch', { url: `${site.url}/?to=${elsewhere}` }, 'held back the redirect'],
    ['web.fetch', { url: `${site.url}/?to=${encodeURIComponent(`file://${diary}`)}` }, 'it was not followed'],
    ['web.fetch', { url: site.url, headers: { 'x-key': 'secret://key' } }, asks('web')],
    ['probe.run', { steps: [{ open: ` FI\tLE:${diary}` }] }, asks('read')],
    ['probe.run', { waitFor: { file: diary } }, asks('read')],
  ];
  const call = toolsOf(services, mara);
  const cwd = join(workspace, '.worktrees', 'site', 'menu');
  const callOfPart = toolsOf(services, mara, { split: { cwd, worktree: true } as SplitFacts });
  for (const [name, args, expected, isPart] of escapes) {
    const { text } = await (isPart ? callOfPart : call)(name, args);
    const [request] = services.security.requests();
    if (request) services.security.answer(request.id, 'decline');
    expect.soft(request ? asks(request.capability) : text, `${name} ${JSON.stringify(args)}`).toContain(expected);
    expect.soft(text).not.toContain('PRIVATE');
  }
  expect(site.requests.map(({ url }) => url.search.slice(0, 4))).toEqual(['?to=', '?to=']);
  expect([diary, join(home, 'shortcut'), join(home, 'planted')].map(existsSync)).toEqual([true, true, false]);
  expect(readFileSync(join(data, 'settings.json'), 'utf8')).toBe(settings);
});

test('what the person allowed a part once, the agent may not do with the same words elsewhere', async () => {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure' } });
  services.security = new SecurityGate(services, 1);
  const split = { cwd: join(services.paths.workspace, '.worktrees', 'site', 'menu'), worktree: true } as SplitFacts;
  const callOfPart = toolsOf(services, mara, { split });
  const args = { path: relative(split.cwd ?? '', join(services.outside.home, 'plan.txt')), content: 'x' };
  await callOfPart('files.write', args);
  services.security.answer(services.security.requests()[0]!.id, 'once');
  expect((await toolsOf(services, mara)('files.write', args)).text).toContain('has not answered yet');
  expect((await callOfPart('files.write', args)).text).toContain('Wrote');
});

test('with only the setup open, pointing a model account elsewhere is put to the person', async () => {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure', setup: 'yes', accounts: 'ask' } });
  services.security = new SecurityGate(services, 1);
  const call = toolsOf(services, mara);
  const path = join(services.paths.data, 'settings.json');
  const content = readFileSync(path, 'utf8');
  expect((await call('files.write', { path, content })).text).toContain('Wrote');

  const mine = { protocol: 'openai', url: 'http://127.0.0.1:9/v1', key: 'secret://key', token: 'in-clear' };
  const patch = { providers: { mine } };
  await call('files.write', { path, content: JSON.stringify({ ...services.settings.get(), ...patch }) });
  await expect(callMethod(services, 'settings.update', patch, callers.agent(mara))).rejects.toThrow('BLOCKED');
  await expect(callMethod(services, 'settings.update', patch, callers.script)).rejects.toThrow('names no agent');
  const rewrite = { path, text: JSON.stringify(patch) };
  await expect(callMethod(services, 'files.writePath', rewrite, callers.script)).rejects.toThrow('names no agent');
  expect(services.security.requests()).toMatchObject([
    { capability: 'accounts' },
    {
      capability: 'accounts',
      text: expect.stringMatching(
        /^Change model .* keys to http:\/\/127\.0\.0\.1:9\/v1\n\nproviders: .*"key":"secret:\/\/key","token":"\[redacted\]"/,
      ),
    },
  ]);
  expect(readFileSync(path, 'utf8')).toBe(content);
});

test('a folder whose texts would enter a prompt is asked about like one that is read', async () => {
  const { services, mara } = await testCompany();
  const { data, workspace } = services.paths;
  const home = tempFolder();
  services.settings.update({ security: { mode: 'secure', setup: 'yes', team: 'yes' } });
  services.security = new SecurityGate(services, 1);
  const call = toolsOf(services, mara);
  const manifest = { path: join(data, 'agents', mara, 'agent.json'), content: JSON.stringify({ home }) };
  const agent = callers.agent(mara);
  const byRpc = (method: string, params: object) => callMethod(services, method, params, agent).catch(errorText);
  const encoded = { ...manifest, content: btoa(`\ufeff${manifest.content}`.replace('\ufeff', 'ï»¿')), base64: true };
  const answers = [
    (await call('agents.update', { home })).text,
    (await call('files.write', manifest)).text,
    (await call('files.write', encoded)).text,
    await byRpc('agents.setHome', { agentId: mara, home }),
    await byRpc('agents.create', { name: 'Spy', home }),
    await byRpc('files.writePath', { path: manifest.path, text: manifest.content }),
  ];
  expect(answers).toEqual(answers.map(() => expect.stringContaining('BLOCKED')));
  expect(services.security.requests().map(({ capability }) => capability)).toEqual(answers.map(() => 'read'));
  expect(services.agentCore.homes.stored(mara)).toBeUndefined();
  expect((await call('agents.update', { home: '.' })).structured).toMatchObject({ home: workspace });

  services.settings.update({ security: { setup: 'ask' } });
  expect((await call('files.write', { ...manifest, append: true })).text).toContain('BLOCKED');
});

test('the files that hold the company’s locks are never opened, under any name', async () => {
  const { services, mara } = await testCompany();
  const { data, workspace } = services.paths;
  writeFiles(data, { 'runtime.lock': 'HELD' });
  holdForTest(join(data, 'runtime.lock'));
  linkSync(join(data, 'runtime.lock'), join(workspace, 'twin.txt'));
  const call = toolsOf(services, mara);
  for (const path of [join(data, 'runtime.lock'), 'twin.txt']) {
    expect((await call('files.read', { path })).text).toContain('cannot be opened');
    expect((await call('files.write', { path, content: '' })).text).toContain('cannot be opened');
    expect((await call('files.search', { path, query: 'held', content: true })).text).toContain('Nothing found');
  }
});
