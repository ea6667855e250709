import { expect, onTestFinished, test, vi } from 'vitest';
import { splitThread } from '../../common/threads.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { ownersStop, settled } from '../../tests/support/test-turns.ts';
import { splitWorktrees } from './git/worktrees/split-worktrees.ts';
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

test.each([
  ['the person stopped', 'stopped: Stopped by a person, for good.'],
  ['failed for good', 'failed: No.'],
])('a part that %s does not begin again when the app ends while its work is committed', async (how, after) => {
  onTestFinished(() => void vi.restoreAllMocks());
  const worktree = { cwd: '/tmp', branch: 'ot/hotels' };
  vi.spyOn(splitWorktrees, 'canIsolate').mockResolvedValue(undefined);
  vi.spyOn(splitWorktrees, 'open').mockResolvedValue(worktree);
  vi.spyOn(splitWorktrees, 'finish')
    .mockReturnValueOnce(new Promise(() => {}))
    .mockResolvedValue({ stat: '1 file +1 −0' });
  const { services, caller, origin, stored, next, crash, attempts } = await benSplits();
  const parts = [aPart('Hotels', { worktree: true })];
  const group = services.splits.create({ ...caller, cwd: worktree.cwd }, { goal: 'The trip', parts });
  await origin.end('My part is on it.');
  const part = await next();
  if (how === 'failed for good')
    await part.end({ stop: 'error', error: { code: 'bad_request', message: 'No.', details: { noUse: true } } });
  else await services.turns.cancelRun(part.runId, ownersStop);
  await settled();
  expect(stored(group).splits[0]?.status).toBe('running');

  await crash();
  const [hotels] = stored(group).splits;
  expect(`${hotels?.status}: ${hotels?.error}`).toBe(after);
  expect(attempts).toMatchObject([{ text: expect.stringMatching(/# Split results/) }]);
});

test('a turn that the app cut off after it had split still owes the person an answer, and no half of one', async () => {
  const { room, split, next, answers, crash, attempts } = await benSplits();
  split(['Hotels', 'Trains']);
  await crash();
  const turn = (what: RegExp) =>
    attempts.splice(
      attempts.findIndex(({ text }) => what.test(text)),
      1,
    )[0]!;
  await turn(/Plan the trip/).end('My parts are on it.');
  await turn(/– Hotels/).end('The Ritz');
  await next();
  await crash();
  await turn(/The Ritz/).end('Hotels are there, trains are missing.');
  await turn(/– Trains/).end('The 8:15');
  await (await next()).end('');
  expect(answers(room)).toMatchObject([{ body: 'My parts are on it.' }, { body: '', state: 'failed' }]);
});
