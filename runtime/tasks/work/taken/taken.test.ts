import { expect, test, vi } from 'vitest';
import { setFields } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { testWork } from '../../../../tests/support/test-work.ts';
import { alreadyFinishedNote, takenTaskNoteFor } from './taken-task-note.ts';

/** Ben's turn runs on his task. */
async function benAtWork() {
  const stopSplits = vi.fn();
  const work = await testWork({ splits: { stop: stopSplits } });
  const { turns } = work.services;
  const id = work.add('Offer', work.ben);
  const turn = { agentId: work.ben, runId: 'run_1', taskId: id, startedAt: 1 };
  vi.spyOn(turns, 'activity').mockImplementation(() => [{ ...turn }]);
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const tell = vi.spyOn(turns, 'tell').mockResolvedValue('taken');
  const interrupt = vi.spyOn(turns, 'interrupt').mockResolvedValue(true);
  return { ...work, id, turn, tell, interrupt, stopSplits };
}

type Work = Awaited<ReturnType<typeof benAtWork>>;

test.each<[string, (work: Work) => unknown]>([
  ['given to Ida by Mara', ({ tasks, id, ida, mara }) => tasks.give(id, ida, mara)],
  ['given to the person by Mara', ({ tasks, id, mara }) => tasks.give(id, humanId, mara)],
  ['dropped by Mara: no budget', ({ drop, id, mara }) => drop(id, mara, 'no budget')],
  ['removed by Mara', ({ tasks, id, mara }) => tasks.remove(id, mara)],
  [
    'given to Ida by Mara',
    async ({ tasks, id, ben, ida, mara }) => {
      tasks.mutate(id, (draft) => setFields(draft, { assigneeId: ida }));
      await tasks.give(id, ben, ida);
      tasks.undo(id, mara);
    },
  ],
])('a turn is told that its task was %s, and is cut off two minutes later', async (what, take) => {
  const work = await benAtWork();
  const { id, ben, tell, interrupt } = work;
  await take(work);
  expect(tell.mock.calls).toEqual([
    [ben, 'run_1', expect.stringContaining(`${id} "Offer" was ${what}. It is no`), expect.anything()],
  ]);
  vi.advanceTimersByTime(2 * minuteMs - 1);
  expect(interrupt).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(interrupt).toHaveBeenCalledOnce();
});

test('a later turn on the same task is not cut off', async () => {
  const { tasks, id, turn, ida, mara, interrupt } = await benAtWork();
  await tasks.give(id, ida, mara);
  turn.runId = 'run_2';
  vi.advanceTimersByTime(2 * minuteMs);
  expect(interrupt).not.toHaveBeenCalled();
});

test('the person takes a task at once, with its splits, and the turn may take no outside step for it', async () => {
  const { services, tasks, id, ben, ida, tell, interrupt, stopSplits } = await benAtWork();
  expect(takenTaskNoteFor(services, ben)).toBeUndefined();
  await tasks.give(id, ida, humanId);
  expect([interrupt.mock.calls.length, tell.mock.calls, stopSplits.mock.calls]).toEqual([
    1,
    [],
    [[{ taskId: id }, humanId]],
  ]);
  expect(takenTaskNoteFor(services, ben)).toContain('was given to Ida by the person.');
});

test('an agent that finishes its own task is told nothing; another that tries too is', async () => {
  const { services, done, id, ben, ida, tell } = await benAtWork();
  const task = done(id, ben, 'Sent');
  expect([tell.mock.calls, takenTaskNoteFor(services, ben), alreadyFinishedNote(services, task, ben)]).toEqual([
    [],
    undefined,
    undefined,
  ]);
  expect(alreadyFinishedNote(services, task, ida)).toContain(
    '"Offer" is already done by Ben: Sent. There is nothing to finish',
  );
});

test('a task is announced when a turn begins and ends on it', async () => {
  const { services, turn, heard } = await benAtWork();
  const events = heard('task.upserted');
  for (const active of [[turn], [turn], []]) services.bus.emit('agent.activity', { active });
  expect(events.map(({ running }) => running)).toEqual([true, false]);
});
