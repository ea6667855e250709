import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { dayMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { testWork } from '../../../tests/support/test-work.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';

// For a long run: RUNS=500 FIRST_RUN=100 npm run play-long -- runtime/org/taken-back/random-undos.test.ts
const [count, first] = [Number(process.env.RUNS ?? 5), Number(process.env.FIRST_RUN ?? 1)];

/** What people and agents see of a task, without what the runtime notes for itself. Whose words it may hold is never forgotten. */
function seenOf({ rev, updatedAt, completedAt, ledger, waitingOn, ...task }: Task) {
  const { changes, facts, movedAt, had, behind, passes, released, ringedAt, ...noted } = ledger;
  return { ...task, ...noted };
}

async function playUndos(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <Item>(from: readonly Item[]) => from[random(from.length)] as Item;
  const { services, tasks, add, mara, ben, ida, ann } = await testWork();
  services.people.save({ id: ann, name: 'Ann', scopes: { spaces: 'all', assignAgents: true } });
  const works = () => tasks.repo.list({ includeSteps: true }).map(({ id }) => tasks.require(id));
  const seen = () => Object.fromEntries(works().map((task) => [task.id, seenOf(task)]));
  const anyId = () => pick(works()).id;
  let words = 0;

  const acts: Record<string, (task: Task, by: string) => unknown> = {
    rewords: ({ id }, by) => tasks.update(id, { [pick(['title', 'notes', 'doneWhen'])]: `Words ${++words}` }, by),
    plans: ({ id }, by) => tasks.update(id, { plan: [`Step ${++words}`, 'Send'] }, by),
    dates: ({ id }, by) => tasks.update(id, { at: services.clock.now() + random(5) * dayMs }, by),
    moves: ({ id }, by) => tasks.update(id, { parentId: random(3) === 0 ? null : anyId() }, by),
    'has it wait': ({ id }, by) => tasks.update(id, { dependsOn: [anyId(), anyId()].slice(random(2)) }, by),
    'waits for somebody': ({ id }, by) =>
      tasks.update(
        id,
        { status: 'waiting', waitingOn: { on: 'who', who: pick([humanId, ann, ben]), why: 'Hall' } },
        by,
      ),
    opens: ({ id }, by) => tasks.update(id, { status: 'open' }, by),
    hides: ({ id }, by) => tasks.update(id, { private: random(2) === 0 || null }, by),
    ends: ({ id }, by) => tasks.finish(id, { status: pick(['done', 'dropped']), summary: `End ${++words}` }, by),
    answers: ({ id, widget }, by) => widget && tasks.answer({ taskId: id, answer: { choice: 'a' }, by }),
    gives: ({ id }, by) => tasks.give(id, pick(['me', ann, ben, ida, mara]), by),
    repeats: ({ id }, by) => tasks.changeWidget(id, { type: 'timer', repeat: 'daily', by }),
    'repeats no more': ({ id }, by) => tasks.stopRepeating(id, by),
  };
  /** False when it is refused. */
  const may = async (act: () => unknown) => {
    try {
      await act();
      return true;
    } catch (error) {
      if (error instanceof OstrelError && error.code !== 'internal') return false;
      throw error;
    }
  };

  for (const kind of ['quest', 'quest', 'todo'] as const) {
    const parentId = add('Fair', pick([undefined, ben]), { kind });
    if (kind === 'todo') continue;
    const widget = { type: 'choice', question: 'Which?', options: ['a', 'b'] };
    add('Hall', pick([undefined, ann]), { parentId, assigneeKind: 'human', createdBy: ben, widget });
    for (const owner of [ben, ida]) add('Print', owner, { parentId, createdBy: pick([humanId, mara]) });
  }
  for (let step = 0; step < 60; step++) {
    services.clock.advance(random(3) * minuteMs);
    // What was done is checked beside this.
    await new Promise(setImmediate);
    const [task, by, name] = [pick(works()), pick([humanId, humanId, ann, mara, ben]), pick(Object.keys(acts))];
    const before = seen();
    if (!(await may(() => acts[name]?.(task, by)))) continue;
    const change = tasks.require(task.id).ledger.changes?.at(-1);
    // Some changes stand, and the next ones build on them.
    if (!change || change.id === task.ledger.changes?.at(-1)?.id || random(3) === 0) continue;
    services.clock.advance(secondMs);
    if (await may(() => tasks.undo(task.id, humanId, change.id)))
      expect(seen(), `${by} ${name} ${task.id}, seed ${seed}`).toEqual(before);
  }
}

test(
  'an undo brings back what the change had altered, also in other tasks, and alters nothing else',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playUndos(seed);
  },
  timeForRuns(count),
);
