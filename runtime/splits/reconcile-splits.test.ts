import { expect, test } from 'vitest';
import { splitThread } from '../../common/threads.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { ownersStop } from '../../tests/support/test-turns.ts';
import { SplitStore } from './split-store.ts';
import { aPart, benSplits } from './splits.test-support.ts';

/** A group of one part, as a process that ended at once has left it. */
async function leftBehind() {
  const company = await testCompany();
  const { services, ben } = company;
  const origin = services.runs.start({ agentId: ben, trigger: 'message' });
  const create = (runId = origin.id, wait = true) =>
    services.splits.create({ agentId: ben, runId, thread: 'main' }, { goal: 'Trip', parts: [aPart('A')], wait });
  const restart = (id: string) => {
    services.splits.reconcile([origin.id]);
    const [group] = services.splits.list({ groupId: id });
    return `${group?.status}: ${group?.splits[0]?.status}`;
  };
  return { ...company, create, restart, store: new SplitStore(services.db) };
}

test.each<[what: string, runs: ('interrupted' | 'done')[], after: string, attempts: number]>([
  ['cut off runs again, without counting', ['interrupted'], 'running: queued', 1],
  ['that was through has ended', ['interrupted', 'done'], 'settled: done', 2],
  ['cut off again and again does not', Array(8).fill('interrupted'), 'settled: failed', 2],
])('at the start, a part %s', async (_, runs, after, attempts) => {
  const { services, ben, create, restart, store } = await leftBehind();
  const group = create();
  const { id } = group.splits[0]!;
  for (const status of runs)
    services.runs.end(services.runs.start({ agentId: ben, trigger: 'split', splitId: id }).id, { status });
  store.updateSplit(id, { status: 'running', attempts: 2 });
  const context = services.ledger.store(ben, splitThread(id));
  context.append({ kind: 'message', tokens: 1, title: 'Read' }, { text: 'Read' });
  expect([restart(group.id), store.getSplit(id)?.attempts]).toEqual([after, attempts]);
  expect(context.all()).toHaveLength(after.startsWith('settled') ? 0 : 1);
  // Its origin hears of it, though the call that waited is gone.
  expect(services.wakes.list(ben)).toHaveLength(after.startsWith('settled') ? 1 : 0);
});

test('at the start, a group that waited for the end of its turn starts, unless that turn is gone', async () => {
  const { create, restart } = await leftBehind();
  expect([restart(create(undefined, false).id), restart(create('run_gone', false).id)]).toEqual([
    'running: queued',
    'stopped: stopped',
  ]);
});

test('a turn that the person stopped while it took the results in does not come back with the next start', async () => {
  const { services, ben, origin, split, states, next } = await benSplits();
  const group = split(['Hotels']);
  await origin.end('My part is on it.');
  await (await next()).end('The Ritz');
  await next();
  await services.turns.interrupt(ben, ownersStop);
  services.splits.reconcile([]);
  expect([states(group), services.wakes.list(ben)]).toEqual(['settled: done', []]);
});
