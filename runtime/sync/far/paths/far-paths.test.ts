import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { callers, callMethod } from '../../../../tests/support/call-method.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { know, type Pc, pc } from '../../../devices/mesh/mesh.test-support.ts';
import { registerPanePeers } from '../../../pane/shares/pane-peers.ts';
import { writtenConnectors } from '../../../storage/connectors/written-connectors.ts';
import { databaseFile } from '../../../storage/data-paths.ts';
import type { SyncLinks } from '../../links/sync-links.ts';
import { startFar } from '../start-far.ts';

/** Dana's PC at home, her laptop, and the PCs of Ann and Ben, who work for her. */
async function company() {
  const { services, ann, mara } = await testCompany();
  const ben = services.people.save({ name: 'Ben' }).id;
  const [home, laptop, anns, bens] = [
    await pc('Home', services),
    await pc('Laptop'),
    await pc("Ann's"),
    await pc("Ben's"),
  ] as const;
  const link = async (other: Pc, there: object, here: object) => {
    know(home, other, here);
    const id = know(other, home, there);
    await other.services.devices.connect(id);
  };
  await link(laptop, {}, {});
  await link(anns, { joinedAs: 'employee' }, { personId: ann });
  await link(bens, { joinedAs: 'employee' }, { personId: ben });
  for (const { services } of [home, laptop, anns, bens]) {
    registerPanePeers(services);
    services.sync.links = { join: () => () => {} } as unknown as SyncLinks;
    startFar(services);
  }
  const folder = tempFolder();
  const at = (name: string) => join(folder, name);
  writeFileSync(at('plan.md'), 'The plan');
  const device = services.identity.deviceId;
  const on = ({ services }: Pc, caller = callers.window) => {
    const call = <
      Name extends 'files.readPath' | 'files.writePath' | 'files.listPath' | 'files.uploadPath' | 'system.root',
    >(
      method: Name,
      params: object = {},
    ) => callMethod(services, method, { device, ...params }, caller);
    return call;
  };
  return { home: services, laptop, anns, bens, ann, mara, folder, at, on, device };
}

test('files and folders of another PC open and save, and a change made there meanwhile is kept', async () => {
  const { home, laptop, folder, at, on } = await company();
  const call = on(laptop);
  expect((await call('system.root')).path).toBe(home.paths.data);
  expect((await call('files.listPath', { path: folder })).entries).toMatchObject([{ name: 'plan.md' }]);
  const { text, stamp } = await call('files.readPath', { path: at('plan.md') });
  expect(text).toBe('The plan');
  writeFileSync(at('plan.md'), 'Changed at home');
  const write = (more: object) => call('files.writePath', { path: at('plan.md'), text: 'From the laptop', ...more });
  await expect(write({ base: stamp })).rejects.toThrow('This file changed on disk.');
  await write({});
  expect(readFileSync(at('plan.md'), 'utf8')).toBe('From the laptop');
  const note = join(home.paths.data, 'memory', 'hats.md');
  mkdirSync(join(home.paths.data, 'memory'), { recursive: true });
  await call('files.writePath', { path: note, text: 'Bring a hat.' });
  // As the owner's own word.
  expect(home.knowledge.memoryRead('hats.md')?.source).toBeUndefined();
  await expect(write({ text: 'a'.repeat(7_400_000) })).rejects.toThrow('too large to save on Home');
  expect((await call('files.readPath', { path: at('plam.md') })).near).toMatchObject([{ name: 'plan.md' }, {}]);
  expect((await call('files.readPath', { path: databaseFile(home.paths) })).state).toBe('binary');
  const stored = await call('files.uploadPath', { path: at('plan.md') });
  expect(home.files.get(stored.id)).toMatchObject({ name: 'plan.md' });

  home.devices.close();
  await expect.poll(() => call('files.listPath', { path: folder }).catch(String)).toContain('Home is offline.');
});

test('another PC that answers too little is refused, and what it adds or leaves out never reaches the page', async () => {
  const { laptop, on } = await company();
  const call = on(laptop);
  const ask = (method: Parameters<typeof call>[0], answer: unknown) => {
    vi.spyOn(laptop.services.devices, 'call').mockResolvedValue(answer as never);
    return call(method, { path: '/a' });
  };
  for (const [method, answer] of [
    ['files.listPath', null],
    ['files.listPath', { path: '/a', entries: 'b' }],
    ['files.readPath', { path: '/a', stamp: '1', size: 1, state: 'text' }],
    ['files.readPath', { path: '/a', stamp: '1', size: 1, state: 'sealed' }],
    ['system.root', { path: '/a' }],
  ] as const)
    await expect(ask(method, answer)).rejects.toThrow('Home sent an answer that this PC cannot read.');
  const entries = [{ name: 'b', path: '/a/b', size: 1 }, { name: 1 }, 'c'];
  expect(await ask('files.listPath', { path: '/a', entries })).toEqual({
    path: '/a',
    entries: [{ name: 'b', path: '/a/b', folder: false }],
    total: 1,
  });
  // An older version gives the name under which it first stored the content.
  const ref = { id: 'a'.repeat(64), name: 'first.md' };
  expect(await ask('files.uploadPath', { ref })).toMatchObject({ name: 'a' });
});

test('what an app would start or send because of a file written from another PC waits for a yes here', async () => {
  const { home, laptop, on } = await company();
  const path = join(home.paths.data, 'connectors', 'mcp.json');
  mkdirSync(join(path, '..'), { recursive: true });
  const write = async (by: Pc, command: string) => {
    const text = JSON.stringify({ mcpServers: { notes: { command } } });
    await on(by)('files.writePath', { path, text });
    return home.apps.consent.needs(writtenConnectors(home.paths, path, text)).length;
  };
  expect(await write(laptop, 'from-the-laptop')).toBeGreaterThan(0);
  expect(await write({ ...laptop, services: home }, 'from-here')).toBe(0);
});

test('a colleague’s PC gets what was shared with its person, and no way around', async () => {
  const { home, anns, bens, ann, folder, at, on } = await company();
  const shared = at('Shared');
  mkdirSync(shared);
  writeFileSync(join(shared, 'a.md'), 'For Ann');
  symlinkSync(folder, join(shared, 'up'));
  const entry = { id: `folder:${shared}`, panel: 'folder', path: shared };
  await home.paneShares.share(entry, { people: [ann] });

  const call = on(anns);
  expect((await call('files.readPath', { path: join(shared, 'a.md') })).text).toBe('For Ann');
  expect(await call('files.readPath', { path: join(shared, 'b.md') })).not.toHaveProperty('near');
  const { id } = await call('files.uploadPath', { path: join(shared, 'a.md') });
  expect((await anns.services.files.read(id)).toString()).toBe('For Ann');
  writeFileSync(join(shared, 'film.mp4'), Buffer.alloc(5 * 2 ** 20 + 1));
  await expect(call('files.uploadPath', { path: join(shared, 'film.mp4') })).rejects.toThrow('film.mp4 is too large');
  for (const [method, params] of [
    ['files.readPath', { path: at('plan.md') }],
    ['files.readPath', { path: join(shared, 'up', 'plan.md') }],
    ['files.readPath', { path: `${shared}/../plan.md` }],
    ['files.listPath', { path: join(shared, 'up') }],
    ['files.writePath', { path: join(shared, 'up', 'new.md'), text: '' }],
    ['files.uploadPath', { path: at('plan.md') }],
    ['system.root', {}],
  ] as const) {
    await expect(call(method, params), method).rejects.toThrow('not shared with you');
    await expect(on(bens)(method, { ...params, path: join(shared, 'a.md') })).rejects.toThrow('not shared with you');
  }
  // It says that the owner asks.
  const forged = { op: 'read', path: at('plan.md'), by: { person: true }, for: 'human' };
  const pcId = home.identity.deviceId;
  await expect(anns.services.devices.call(pcId, 'files.path', forged)).rejects.toThrow('not shared with you');

  await call('files.writePath', { path: join(shared, 'a.md'), text: 'Thanks' });
  expect(readFileSync(join(shared, 'a.md'), 'utf8')).toBe('Thanks');
  for (const name of [
    '.envrc',
    join('.claude', 'settings.json'),
    'CLAUDE.md',
    'package.json',
    join('shop', 'makefile'),
  ])
    await expect(call('files.writePath', { path: join(shared, name), text: '' })).rejects.toThrow('to read');
  const { data } = home.paths;
  await home.paneShares.share({ id: `folder:${data}`, panel: 'folder', path: data }, { people: [ann] });
  for (const path of [join(data, 'settings.json'), join(data, 'agents', 'x', 'SYSTEM.md')]) {
    await expect(call('files.writePath', { path, text: '{}' })).rejects.toThrow('shared with you to read');
  }
});

test('an agent of another PC passes this PC’s gate with its person’s yes, and a script never', async () => {
  const { home, laptop, at, device } = await company();
  const ask = (by: object, more: object = {}) => {
    const request = { op: 'read', path: at('plan.md'), by, ...more };
    return laptop.services.devices.call(device, 'files.path', request);
  };
  const mara = { agentId: 'x', agentName: 'Mara' };
  expect(await ask(mara)).toMatchObject({ text: 'The plan' });
  await expect(ask({})).rejects.toThrow('names no agent (a script)');
  home.settings.update({ security: { mode: 'secure', otherPcs: 'no' } });
  await expect(ask(mara)).rejects.toThrow('takes no calls from agents on other PCs');

  home.settings.update({ security: { mode: 'secure', otherPcs: 'yes' } });
  const writing = ask(mara, { op: 'write', text: 'Hers' });
  await expect.poll(() => home.security.requests()).toHaveLength(1);
  const [request] = home.security.requests();
  expect(request).toMatchObject({ agentName: 'Mara (Laptop)', text: expect.stringContaining('Hers') });
  expect(readFileSync(at('plan.md'), 'utf8')).toBe('The plan');
  home.security.answer(request!.id, 'once');
  await writing;
  expect(readFileSync(at('plan.md'), 'utf8')).toBe('Hers');
});
