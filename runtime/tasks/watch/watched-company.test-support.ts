import { onTestFinished } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { StandIns } from '../../../tests/support/test-services.ts';
import type { NewTask } from '../work/changes/create-task.ts';
import { Ownership } from './ownership.ts';

/** The test company in Berlin, on Monday at 10:00, with its watchdog started on manual timers. */
export async function watchedCompany(standIns?: StandIns) {
  const company = await testCompany(standIns);
  const { services } = company;
  services.settings.update({ profile: { timezone: 'Europe/Berlin' } });
  const timers = new ManualTimers(services.clock);
  /** As a new process would: nothing but the database is left of the watchdog before. */
  const restart = () => {
    services.ownership.stop();
    services.ownership = new Ownership(services, timers);
    services.ownership.recover({ interruptedRuns: [] });
    services.ownership.start();
  };
  restart();
  onTestFinished(() => services.ownership.stop());
  return {
    ...company,
    timers,
    restart,
    /** A task from the owner, without the wake that its making brings. */
    add(title: string, more: Partial<NewTask> = {}): string {
      const { id } = services.tasks.create({ title, createdBy: humanId, ...more });
      services.wakes.cancelTask(id);
      return id;
    },
  };
}
