import { dayMs } from '../common/time/durations.ts';
import type { Services } from '../runtime/services.ts';
import { medianTime, report, timeOf } from './measure.ts';

/** The watchdog's worst day: no agent's work has moved for long, a quarter of it waits, and every to-do is overdue. */
export async function reportWatchdog({ db, agents, clock, ownership }: Services): Promise<void> {
  const [manager, ...reports] = agents.list().map(({ id }) => id);
  for (const id of reports) agents.update(id, { managerId: manager });
  const wait = JSON.stringify({ on: 'outside', why: 'Post', since: 1, until: clock.now() + dayMs });
  db.run(`UPDATE tasks SET "at" = IIF(assignee_id IS NULL, 1, NULL), ledger = '{"ringedAt": 1}'`);
  db.run("UPDATE tasks SET status = 'waiting', waiting_on = ? WHERE assignee_id IS NOT NULL AND rowid % 4 = 0", [wait]);

  const all = { label: 'reading every task', value: await medianTime(5, () => db.all('SELECT * FROM tasks')) };
  const start = await timeOf(() => {
    ownership.recover({ interruptedRuns: [] });
    ownership.start();
  });
  report('ms', { label: 'watchdog start, 200 stuck tasks reported', value: start }, all);
  while (ownership.escalate() > 0);
  const hourly = await medianTime(11, () => [ownership.pass(), ownership.due.checkWaits(), ownership.escalate()]);
  report('ms', { label: 'hourly pass once all are reported', value: hourly }, all);
  report(
    'ms',
    { label: 'look at the waits, after each finish', value: await medianTime(11, () => ownership.due.checkWaits()) },
    all,
  );
  report(
    'ms',
    { label: 'look for rings among 2,000 overdue', value: await medianTime(11, () => ownership.due.ring()) },
    all,
  );
  ownership.stop();
}
