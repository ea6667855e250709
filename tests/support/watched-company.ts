import { onTestFinished } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { Ownership } from '../../runtime/tasks/watch/ownership.ts';
import type { NewTask } from '../../runtime/tasks/work/changes/new-task.ts';
import { ManualTimers } from './manual-timers.ts';
import { testCompany } from './test-company.ts';

/** The test company in Berlin, on Monday at 10:00, with its watchdog started on manual timers. */
export async function watchedCompany(standIns?: Parameters<typeof testCompany>[0]) {
  const company = await testCompany(standIns);
  const { s } = company;
  s.settings.update({ profile: { timezone: 'Europe/Berlin' } });
  const timers = new ManualTimers(s.clock);
  /** As a new process would: nothing but the database is left of the watchdog before. */
  const restart = () => {
    s.ownership.stop();
    s.ownership = new Ownership(s, timers);
    s.ownership.recover({ interruptedRuns: [] });
    s.ownership.start();
  };
  restart();
  onTestFinished(() => s.ownership.stop());
  return {
    ...company,
    timers,
    restart,
    /** A task from the owner, without the wake that its making brings. */
    add(title: string, more: Partial<NewTask> = {}): string {
      const { id } = s.tasks.create({ title, createdBy: humanId, ...more });
      s.wakes.cancelTask(id);
      return id;
    },
    /** Takes an agent's due wakes out of the queue, and gives those whose note begins so. */
    takeWakes(agentId: string, noteStart = '') {
      const wakes = s.wakes.claim(agentId);
      s.wakes.done(wakes.map(({ id }) => id));
      return wakes.filter(({ note = '' }) => note.startsWith(noteStart));
    },
  };
}
