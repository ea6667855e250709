import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { SessionInfo } from '../../../../common/records/session-info.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskChange } from '../../../../common/records/task-ledger.ts';
import { toastList } from '../../controls/notices/toasts.ts';
import { agentList } from '../../data/organisation.ts';
import { putTasks, removeTask } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { session } from '../../foundation/link/session.ts';
import { taskMenu } from './task-menu.ts';

const task = { kind: 'todo', status: 'open', assigneeKind: 'human', createdBy: humanId, priority: 0, ledger: {} };
const todo = { ...task, id: 'todo', title: 'Pack' } as unknown as Task;
const quests = Array.from({ length: 12 }, (_, place) => {
  const title = place < 2 ? 'Spring fair' : `Fair ${place}`;
  return {
    ...task,
    id: `q${place}`,
    kind: 'quest',
    title,
    createdAt: (place + 1) * 1e10,
    updatedAt: -place,
  } as unknown as Task;
});

beforeEach(() => {
  session.value = { kind: 'owner', allowedMethods: { includes: () => true } } as unknown as SessionInfo;
  putTasks(quests as Parameters<typeof putTasks>[0]);
});
afterEach(() => {
  session.value = null;
  agentList.value = [];
  for (const { id } of quests) removeTask(id);
});

test('a to-do can be made a part of every open task, and of two called alike it is clear which is which', () => {
  const offered = taskMenu(todo).find(({ title }) => title === 'Make it a part of')!;
  const labels = offered.items.map(({ label }) => label);
  expect(labels.slice(0, 3)).toEqual([
    expect.stringMatching(/^Spring fair · since .*Apr 1970/),
    expect.stringMatching(/^Spring fair · since .*Aug 1970/),
    'Fair 2',
  ]);
  expect(labels.slice(7)).toEqual(['Fair 7', 'Another task…']);
});

test('an undo says what it takes back, and whose it was', () => {
  agentList.value = [{ id: 'ben', name: 'Ben' }] as Agent[];
  const change = (by: string, after: object) =>
    ({ id: by, by, at: Date.now(), kind: 'update', before: {}, after }) as unknown as TaskChange;
  const changes = [change(humanId, { title: 'Pack' }), change('ben', { at: 1, minutes: 30 })];
  const undo = taskMenu({ ...todo, at: 1, minutes: 30, ledger: { changes } }).flatMap(({ items }) => items);
  expect(undo.find(({ label }) => label === 'Undo last change')?.description).toMatch(/^Time, length · Ben · /);
});

test('a colleague takes back the change that the menu names, though somebody else has made one since', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  session.value = { ...session.value, kind: 'person' } as SessionInfo;
  const undo = vi.spyOn(rpc, 'call').mockRejectedValue(new Error('far'));
  const change = (by: string, after: object) => ({ id: by, by, at: Date.now(), kind: 'update', before: {}, after });
  const changes = [change(humanId, { title: 'Pack' }), change('ben', { minutes: 30 })] as TaskChange[];
  const items = taskMenu({ ...todo, minutes: 30, ledger: { changes } }).flatMap((section) => section.items);
  const item = items.find(({ label }) => label === 'Undo last change');
  expect(item?.description).toMatch(/^Name · /);
  await item?.onSelect();
  expect(undo).toHaveBeenCalledWith('tasks.undo', { id: todo.id, changeId: humanId });
});

test('who sends a to-do to the team reads which one went, and that its owner is still to be found', async () => {
  const given = { ...todo, assigneeKind: 'team' };
  onTestFinished(() => {
    vi.restoreAllMocks();
    removeTask(todo.id);
    toastList.value = [];
  });
  vi.spyOn(rpc, 'call').mockResolvedValue(given);
  const offered = () => taskMenu(todo).flatMap((section) => section.items);
  expect(offered().map(({ label }) => label)).not.toContain('Send to team');
  agentList.value = [{ id: 'ben', name: 'Ben' }] as Agent[];
  const items = offered();
  await items.find(({ label }) => label === 'Send to team')?.onSelect();
  expect(toastList.value.at(-1)).toMatchObject({ title: 'Given on – Tamsel picks its owner', body: 'Pack' });
});
