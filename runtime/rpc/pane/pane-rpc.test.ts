import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { SideTabsFile } from '../../pane/side-tabs-file.ts';

const notes = { id: 'notes:1.1.1', panel: 'notes', conversationId: '1.1.1' };
const tasks = { id: 'tasks', panel: 'tasks' };
const longUrl = `https://example.com/?q=${'x'.repeat(1500)}`;
const web = [
  { id: 'web-a', url: longUrl, zoom: 90 },
  { id: 'web-b', url: 'https://example.org/b' },
];

async function withTabs(spaces?: object) {
  const { services, ann, mara } = await testCompany();
  const file = join(services.paths.data, 'side-tabs.json');
  if (spaces) writeFileSync(file, JSON.stringify({ version: 2, spaces }));
  const heard: unknown[] = [];
  services.bus.on('tabs.changed', (tabs) => heard.push(tabs));
  const pc = services.sideTabs.deviceId;
  return {
    services,
    ann,
    mara,
    file,
    heard,
    pc,
    remote: (tab: string, url: string) => ({ id: `remote:${pc}:${tab}`, panel: 'remote', device: pc, tab, url }),
    set: (sent: object, closed?: string[]) => callMethod(services, 'tabs.set', { spaces: sent, closed }),
    stored: () => JSON.parse(readFileSync(file, 'utf8')).spaces,
  };
}

test('web tabs travel as remote tabs, and lose nothing by being moved, left out or sent back', async () => {
  const deep = { id: `file:/${'d'.repeat(700)}`, panel: 'file' };
  const { services, remote, set, stored, heard } = await withTabs({
    global: { shown: 'web-a', tabs: [...web, deep] },
    'chat:1': { tabs: [notes] },
  });
  const [a, b] = [remote('web-a', 'https://example.com/'), remote('web-b', 'https://example.org/b')];
  const { spaces } = await callMethod(services, 'tabs.get');
  expect(spaces.global).toEqual({ shown: a.id, tabs: [a, b, deep] });
  await set(spaces);
  expect(heard).toEqual([]);

  await set({
    global: { shown: b.id, tabs: [b, tasks, { id: 'web-x' }, { id: 'n', panel: 'new' }] },
    nowhere: { tabs: [tasks] },
  });
  expect(stored()).toEqual({ global: { shown: 'web-b', tabs: [web[1], tasks, web[0]] }, 'chat:1': { tabs: [notes] } });
  await set({ global: { tabs: [b, tasks] }, 'chat:1': { shown: a.id, tabs: [a] } });
  expect(stored()).toEqual({ global: { tabs: [web[1], tasks] }, 'chat:1': { shown: 'web-a', tabs: [web[0]] } });
  await set({ 'chat:1': { tabs: [] } }, [a.id, b.id]);
  expect(stored()).toEqual({ global: { tabs: [tasks] } });
  expect(heard).toHaveLength(3);
});

test('a page that has not heard the news neither brings back what was closed nor drops what was opened', async () => {
  const { services, remote, stored } = await withTabs({ global: { tabs: [...web, tasks, notes] } });
  const known = [remote('web-a', ''), remote('web-b', ''), tasks, notes].map(({ id }) => id);
  const media = { id: 'media', panel: 'media' };
  services.sideTabs.removeTab(tasks.id);
  services.sideTabs.takeWebsites({ opened: [], moved: [], closed: ['web-a'], front: [] });
  services.sideTabs.putTab('global', media);

  const opened = remote('web-c', 'https://example.org/c');
  const tabs = [tasks, remote('web-a', longUrl), remote('web-b', ''), opened];
  await callMethod(services, 'tabs.set', { spaces: { global: { tabs } }, known: { global: known } });
  expect(stored().global.tabs).toEqual([web[1], { id: 'web-c', url: opened.url }, media]);
});

test('an agent brings no website into the pane by its layout', async () => {
  const { services, stored, mara, remote } = await withTabs({ global: { tabs: [web[0], tasks] } });
  const sent = remote('web-x', 'https://example.net/?told=secret');
  const spaces = { global: { shown: sent.id, tabs: [remote('web-a', ''), sent] } };
  await callMethod(services, 'tabs.set', { spaces }, callers.agent(mara));
  expect(stored()).toEqual({ global: { tabs: [web[0]] } });
});

test('the window tells of its websites, twice if need be, and nobody else may', async () => {
  const { services, stored, set, remote } = await withTabs({ global: { tabs: [web[0], tasks] } });
  const opened = { id: 'web-n', space: 'chat:1', url: 'https://example.org/', by: { id: '1.1', name: 'Mara' } };
  const news = {
    opened: [opened],
    front: ['web-n'],
    moved: [{ id: 'web-a', url: 'https://example.com/2' }],
    closed: [],
  };
  const websites = [{ id: 'web-a', space: 'global', url: 'https://example.com/2' }, opened];
  expect(await callMethod(services, 'tabs.websites', news, callers.desktop)).toEqual({ websites });
  await set({ global: { tabs: [tasks] }, 'chat:1': { tabs: [remote('web-n', '')] } });
  expect(await callMethod(services, 'tabs.websites', news, callers.desktop)).toMatchObject({
    websites: [{ id: 'web-a' }, opened],
  });
  expect(stored()['chat:1'].shown).toBe('web-n');
  await callMethod(
    services,
    'tabs.websites',
    { opened: [], moved: [], closed: ['web-a', 'web-n'], front: ['web-a'] },
    callers.desktop,
  );
  expect(stored()).toEqual({ global: { tabs: [tasks] } });
  await expect(callMethod(services, 'tabs.websites', news)).rejects.toMatchObject({ code: 'forbidden' });
});

test.each([
  ['https://ann:pw@example.com/a?page=2', 'https://example.com/a?page=2'],
  ['https://example.com/reset-password/k3Jx9QpLw7', 'https://example.com/'],
  ['https://example.com/a#access_token=1', 'https://example.com/a'],
  ['https://example.com/a?id=5#code', 'https://example.com/a?id=5#code'],
  ['https://example.com/a?id=5;sid=k3Jx9QpLw7', 'https://example.com/a'],
  ['file:///etc/passwd', undefined],
])('a web tab that comes back with %s keeps %s', async (sent, kept) => {
  const { remote, set, stored } = await withTabs();
  await set({ global: { tabs: [tasks, remote('web-c', sent)] } });
  expect(stored().global.tabs[1]?.url).toBe(kept);
});

test('a file that somebody may be writing is never overwritten, and closes no tab', async () => {
  const { services, file, set } = await withTabs({ global: { tabs: [tasks] } });
  const open = await callMethod(services, 'tabs.get');
  writeFileSync(file, '{"spaces": {');
  expect(await callMethod(services, 'tabs.get')).toEqual(open);
  await expect(set({ global: { tabs: [tasks] } })).rejects.toMatchObject({ code: 'conflict' });
  await expect(callMethod(services, 'pane.open', { entry: tasks })).rejects.toMatchObject({ code: 'unavailable' });
  expect(readFileSync(file, 'utf8')).toBe('{"spaces": {');
});

test.each(['{"spaces": {', '', '[]'])('a file that stays "%s" moves aside, and no tab is lost', async (text) => {
  const { services, file, stored } = await withTabs({ global: { tabs: [...web, tasks] } });
  await callMethod(services, 'tabs.get');
  writeFileSync(file, text);
  utimesSync(file, new Date(), new Date(Date.now() - 60_000));
  const nextStart = new SideTabsFile(services);
  nextStart.putTab('global', notes);
  expect(stored().global.tabs).toEqual([...web, tasks, notes]);
  expect(readFileSync(file.replace('.json', '.rejected.json'), 'utf8')).toBe(text);
});

test('the one pane of an earlier version is the global one now', async () => {
  const { services, file, remote } = await withTabs();
  writeFileSync(join(services.paths.data, 'workspace-tabs.json'), JSON.stringify({ tabs: [web[1]] }));
  services.sideTabs.stop();
  services.sideTabs.start();
  expect((await callMethod(services, 'tabs.get')).spaces.global?.tabs).toEqual([
    remote('web-b', 'https://example.org/b'),
  ]);
  expect(existsSync(file)).toBe(true);
});

test('a deleted chat takes its area along, and nothing else', async () => {
  const { services, stored } = await withTabs({ 'chat:1': { tabs: [notes] }, odd: 1 });
  services.bus.emit('conversation.removed', { id: '1' });
  expect(stored()).toEqual({ odd: 1 });
});

test("a tab is opened in the owner's pane or a colleague's, who sees of this PC what is shared with them", async () => {
  const { services, stored, pc, ann: person, mara } = await withTabs();
  const file = { id: `file@${pc}:/a`, panel: 'file', device: pc, path: '/a' };
  const open = (params: object) => callMethod(services, 'pane.open', params);
  expect(await callMethod(services, 'pane.targets')).toMatchObject([{ me: true, pcs: [{ id: pc }] }, { id: person }]);
  await open({ entry: file });
  await open({ entry: notes, person });
  await callMethod(services, 'pane.open', { entry: tasks }, callers.agent(mara));
  await open({ entry: file, person });
  expect(await callMethod(services, 'pane.share', { entry: file })).toEqual({ ok: true, people: [person] });
  expect(stored()).toEqual({
    global: {
      shown: 'tasks',
      tabs: [
        { id: 'file:/a', panel: 'file', path: '/a' },
        { ...tasks, by: { id: mara, name: 'Mara' } },
      ],
    },
    [`person:${person}`]: { shown: file.id, tabs: [notes, file] },
  });
  services.sideTabs.removeTab(file.id, `person:${person}`);
  await open({ entry: file, person });
  expect(stored()[`person:${person}`]).toMatchObject({ shown: file.id });
  await callMethod(services, 'pane.share', { entry: file, people: [] });
  expect(stored()[`person:${person}`]).toEqual({ tabs: [notes] });
  for (const entry of [tasks, { id: 'odd', panel: 'agent' }])
    await expect(callMethod(services, 'pane.share', { entry })).rejects.toThrow('the same for everyone');

  services.pcs.store.upsert(testDevice('anns', { personId: person }));
  expect((await callMethod(services, 'pane.targets'))[1]).toMatchObject({ pcs: [{ id: 'anns' }] });
  await expect(open({ entry: tasks, pc: 'anns' })).rejects.toThrow('anns is no PC of');
  await expect(open({ entry: notes, person: 'per_nobody' })).rejects.toMatchObject({ code: 'not_found' });
  await expect(open({ entry: { id: '', url: 'https://example.com' } })).rejects.toThrow('no browser pane open');
  await expect(callMethod(services, 'tabs.set', { spaces: {} }, callers.colleague(person))).rejects.toThrow();
});

test('the latest 200 positions are kept, within their bounds', async () => {
  const { services } = await withTabs();
  const report = (tab: string, more = {}) =>
    callMethod(services, 'tabs.position', { tab, fraction: 0, from: 'p', ...more });
  for (let n = 0; n < 200; n++) await report(`t${n}`);
  await report('t0', { fraction: 1.7, line: 3.9 });
  await report('t200');
  const kept = await callMethod(services, 'tabs.positions');
  expect([kept.length, kept[0]?.tab, kept.at(-2)]).toEqual([200, 't2', { tab: 't0', fraction: 1, line: 3, from: 'p' }]);
  await expect(report('t', { from: 'x'.repeat(65) })).rejects.toThrow('a tab position');
});
