// The clock of a large company: 2,000 schedules, 10,000 open tasks.
import { dayMs, minuteMs } from '../common/time/durations.ts';
import type { Services } from '../runtime/services.ts';
import { similarOpenWork } from '../runtime/tasks/similar/similar-open-work.ts';
import { TasksRepo } from '../runtime/tasks/store/tasks-repo.ts';
import { ManualClock } from '../tests/support/manual-clock.ts';
import { medianTime, report, timeOf } from './measure.ts';
import { fillWithWork } from './much-work.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const clock = new ManualClock();

export function run(): Promise<void> {
  return withFolder((data) => withServices(data, measure, clock));
}

async function measure(services: Services): Promise<void> {
  const { db, scheduler } = services;
  fillWithWork(services);
  scheduler.start();
  const repo = new TasksRepo(db);
  const figure = async (label: string, work: () => unknown, runs = 501) => ({
    label,
    value: await medianTime(runs, work),
  });

  // Past the minute of settling that follows a start.
  clock.advance(minuteMs);
  const oneRow = await figure('one row by its key', () => db.get("SELECT * FROM tasks WHERE id = 'task_77'"));
  report('ms', await figure('find the next due schedule or wake and arm the timer', () => scheduler.arm()), oneRow);
  report('ms', await figure('find the person’s next timed to-do', () => repo.nextRingAfter(clock.now())), oneRow);

  const titles = await figure('reading all titles', () => db.all('SELECT id, rev, title FROM tasks'), 9);
  report('ms', await figure('similar open work', () => similarOpenWork(services, 'Rechnung shop7'), 9), titles);

  const ids = db.all('SELECT id FROM schedules').map(({ id }) => String(id));
  const updates = await timeOf(() => ids.map((id) => db.run('UPDATE schedules SET last_at = 1 WHERE id = ?', [id])));
  clock.advance(3 * dayMs);
  report(
    'ms',
    { label: 'fire all 2,000 after three days of sleep', value: await timeOf(() => scheduler.tick('power')) },
    { label: '2,000 bare updates', value: updates },
  );
}
