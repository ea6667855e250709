import { expect, test } from 'vitest';
import { scrollToShow, stripLayout } from './strip/strip-layout.ts';
import { lentTabs, mergePersonTabs, pcTabChanges } from './tabs/layout-changes.ts';
import { layoutOfSpace, tabsOfLayout, validTabs } from './tabs/stored-tabs.ts';
import { tabAfterClose, tabByCommand } from './tabs/tab-order.ts';

const tasks = { id: 'tasks', panel: 'tasks' };
const notes = { id: 'notes:1', panel: 'notes', conversationId: '1' };
const remote = {
  id: 'remote:pc:web-a',
  panel: 'remote',
  device: 'pc',
  tab: 'web-a',
  url: 'https://a.test',
  by: { id: 'x' },
};

test.each([
  { id: 'media:b', kind: 'media', fileId: 'a' },
  { id: 'media:1', kind: 'media', path: 1 },
  { id: 'notes:undefined', kind: 'notes' },
  { id: 'file@1:/a', kind: 'file', path: '/a', device: 1 },
  { id: 'web-a', kind: 'website' },
  { id: 'x', kind: 'constructor' },
  null,
])('the stored tab %j is dropped', (tab) => expect(validTabs([tab])).toEqual([]));

test('retired kinds become the one tasks tab, and fields that the page does not know go back as they came', () => {
  const read = tabsOfLayout({ shown: 'work', tabs: [{ id: 'work', panel: 'work' }, remote, tasks] });
  expect(layoutOfSpace(read)).toEqual({ shown: 'tasks', tabs: [tasks, remote] });
});

test('the PC is told only of what changed', () => {
  const last = { global: { shown: 'tasks', tabs: [tasks, remote] }, 'chat:1': { tabs: [notes] } };
  expect(pcTabChanges(last, { ...last, global: { tabs: [tasks, remote] }, 'chat:2': { tabs: [] } })).toBeUndefined();
  const without = { ...last, global: { shown: 'tasks', tabs: [tasks] } };
  expect(pcTabChanges(last, without)).toEqual({
    spaces: { global: without.global },
    closed: [remote.id],
    known: { global: [tasks.id, remote.id] },
  });
  expect(pcTabChanges(last, { ...without, 'chat:1': { tabs: [notes, remote] } })?.closed).toEqual([]);
});

test("a colleague keeps their own tabs behind the PC's, but no web tab that the PC took back", () => {
  const merged = mergePersonTabs(
    { global: { shown: notes.id, tabs: [notes, remote, tasks] } },
    { global: { tabs: [tasks] } },
  );
  expect(merged).toEqual({ global: { shown: notes.id, tabs: [tasks, notes] } });
  const lent = lentTabs({ global: { tabs: [tasks, notes] } }, { global: { tabs: [notes] } }, {});
  expect(mergePersonTabs(merged, {}, lent).global?.tabs).toEqual([notes]);
});

test('which tab comes next', () => {
  const ids = ['a', 'b', 'c'];
  expect([tabAfterClose(ids, 'b', 'b'), tabAfterClose(ids, 'c', 'c'), tabAfterClose(ids, 'b', 'a')]).toEqual([
    'c',
    'b',
    'a',
  ]);
  const commands = ['next-tab', 'previous-tab', 'tab-1', 'tab-5', 'tab-9'];
  expect(commands.map((command) => tabByCommand(command, ids, 'c'))).toEqual(['a', 'b', 'a', undefined, 'c']);
});

test('slots stay between 48 and 200 px, and the strip scrolls as little as it can', () => {
  expect([stripLayout(270, 1), stripLayout(270, 10)]).toEqual([
    { slot: 200, view: 200 },
    { slot: 52, view: 268 },
  ]);
  expect([0, 150, 400].map((left) => scrollToShow(100, 200, left, 50))).toEqual([0, 100, 250]);
});
