import { expect, test } from 'vitest';
import type { Task } from '../../../common/records/task.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { TaskFilter } from './task-filter.ts';
import { TasksRepo } from './tasks-repo.ts';

const ada = 'ag_ada00001';
const kim = 'per_kim00001';
const idsOf = (tasks: Iterable<Task>) => Array.from(tasks, ({ id }) => id).join(' ');

async function repoWith(tasks: Record<string, Partial<Task>>) {
  const services = await testServices();
  const { db } = services;
  const repo = new TasksRepo(db);
  const space = services.agents.spaces.save({ name: 'Shop' });
  db.run(
    "INSERT INTO conversations (id, title, space_id, created_by, created_at, updated_at) VALUES ('c', '', ?, 'human', 1, 1)",
    [space.id],
  );
  db.tx(() => {
    for (const [id, fields] of Object.entries(tasks)) repo.insert(sampleTask(id, fields));
  });
  return { ...services, repo, spaceId: space.id };
}

test('a task comes back whole; a save needs the revision read and never clears files, space or origin', async () => {
  const { repo, spaceId } = await repoWith({ quest: { kind: 'quest' } });
  const kept = {
    conversationId: 'c',
    spaceId,
    origin: { source: 'phone', label: 'Phone bubble' },
    files: [{ fileId: 'f', name: 'a.txt', mime: 'text/plain', size: 1 }],
  };
  const task = sampleTask('t', {
    ...kept,
    parentId: 'quest',
    messageId: 'm',
    assigneeId: ada,
    assignedBy: kim,
    at: 5,
    minutes: 30,
    doneWhen: 'Paid',
    private: true,
    dependsOn: ['other'],
    widget: { type: 'confirm' },
    waitingOn: { on: 'outside', why: 'Bank', since: 2 },
    result: { summary: 'Überwiesen', evidence: [], verification: 'verified' },
    ledger: { facts: ['One'] },
    completedAt: 9,
  });
  repo.insert(task, 'cli:1');
  expect(repo.byClientId('cli:1')).toEqual(task);
  const found = (search: string) => idsOf(repo.list({ search, includeSteps: true }));
  expect(found('uberwiesen paid')).toBe('t');

  const bare = sampleTask('t', { title: 'Renamed', rev: 1 });
  expect([repo.save(bare, 7), found('renamed')]).toEqual([false, '']);
  expect([repo.save(bare, 0), found('renamed'), found('paid')]).toEqual([true, 't', '']);
  expect(repo.get('t')).toEqual({ ...bare, ...kept });
});

test('lists by every filter, in its order', async () => {
  const { repo, spaceId } = await repoWith({
    dropped: { status: 'dropped', updatedAt: 30 },
    done: { status: 'done', completedAt: 20, updatedAt: 40, assigneeId: ada },
    waits: { status: 'waiting', priority: 2, assigneeId: ada, updatedAt: 9 },
    plain: { conversationId: 'c', title: 'Rechnungen prüfen' },
    timed: { at: 100, assigneeKind: 'human', assigneeId: kim },
    quest: { kind: 'quest', priority: 1, createdBy: ada },
    step: { parentId: 'quest', sort: 1 },
  });
  const cases: [TaskFilter, string][] = [
    [{}, 'quest timed plain waits done dropped'],
    [{ includeSteps: true, status: ['open'], kind: 'todo' }, 'timed plain step'],
    [{ limit: -3, status: [], search: ' ' }, 'quest'],
    [{ conversationId: 'c' }, 'plain'],
    [{ spaceId }, 'plain'],
    [{ assigneeKind: 'agent', assigneeId: ada }, 'waits done'],
    [{ givenBy: 'human' }, 'waits timed'],
    [{ givenBy: ada }, 'quest'],
    [{ search: 'rechnung pruefen' }, 'plain'],
    [{ search: '"*!' }, ''],
    [{ newest: true, olderThan: { createdAt: 1, id: 'plain' } }, 'dropped done'],
    [{ completedSince: 20 }, 'dropped done'],
    [{ completedSince: 21 }, 'dropped'],
  ];
  for (const [filter, ids] of cases) expect(idsOf(repo.list(filter)), JSON.stringify(filter)).toBe(ids);
  expect([repo.todos(50), repo.todos(50, kim), repo.openFor(ada)].map(idsOf)).toEqual(['plain step', 'timed', 'waits']);
});

test('a quest takes its to-dos and their words with it', async () => {
  const { repo, db } = await repoWith({
    q: {},
    b: { parentId: 'q', sort: 2 },
    a: { parentId: 'q', sort: 1 },
    loose: {},
  });
  expect([...repo.childrenOf(['q', 'loose'])]).toEqual([['q', repo.children('q')]]);
  expect(idsOf(repo.children('q'))).toBe('a b');
  repo.delete('q');
  expect([repo.get('a'), db.all('SELECT task_id FROM tasks_fts')]).toEqual([undefined, [{ task_id: 'loose' }]]);
});

test('hundreds of rung to-dos that stay open do not hide a new one', async () => {
  const rung = Array.from({ length: 450 }, (_, n) => [`old${n}`, { at: 10, ledger: { ringedAt: 11 } }]);
  const { repo, db } = await repoWith({
    ...Object.fromEntries(rung),
    fresh: { at: 50 },
    spent: { at: 50, ledger: { ringedAt: 50 + 172_800_000 } },
    agents: { at: 60, assigneeId: ada },
    later: { at: 70 },
  });
  db.run("UPDATE tasks SET ledger = '{' WHERE id = 'fresh'");
  const due = [...repo.ringsDue(60)];
  expect([due.length, due.at(-1)?.id, repo.nextRingAfter(50)]).toEqual([451, 'fresh', 70]);
});

test('finds the work of an agent that no reminder of its covers', async () => {
  const mine = { assigneeId: ada };
  const { repo, scheduler } = await repoWith({
    own: { kind: 'quest', ...mine },
    helped: { kind: 'quest', priority: 1 },
    helping: { parentId: 'helped', ...mine },
    covered: { kind: 'quest', ...mine },
    coveredStep: { parentId: 'covered' },
    foreign: { kind: 'quest' },
    loose: mine,
    noted: mine,
    paused: { ...mine, status: 'waiting', waitingOn: { on: 'paused', why: 'Paused', since: 1 } },
  });
  const remind = (taskId: string | undefined, ownerId = ada, active = true) =>
    scheduler.create({ ownerId, kind: 'reminder', title: '', spec: { at: 1 }, taskId, active });
  for (const taskId of ['coveredStep', 'noted', undefined]) remind(taskId);
  remind('own', 'ag_other001');
  remind('loose', ada, false);
  expect([repo.questsWithoutNote(ada), repo.todosWithoutNote(ada)].map(idsOf)).toEqual(['helped own', 'loose']);
});

test('finds the newest open to-do of an author’s block in a chat', async () => {
  const asked = { messageId: 'm', createdBy: ada, widget: { id: 'ok' } };
  const { repo, db } = await repoWith({
    older: asked,
    newer: { ...asked, createdAt: 2 },
    closed: { ...asked, createdAt: 3, status: 'done' },
    others: { ...asked, createdAt: 4, createdBy: 'ag_other001' },
  });
  db.run(
    "INSERT INTO messages (id, conversation_id, seq, author_id, author_kind, created_at) VALUES ('m', 'c', 1, 'a', 'agent', 1)",
  );
  expect([repo.openByBlockId('c', 'ok', ada)?.id, repo.openByBlockId('d', 'ok', ada)]).toEqual(['newer', undefined]);
});
