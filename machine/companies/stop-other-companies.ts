import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../common/attempt.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { companiesApart } from '../../common/org/companies-apart.ts';
import { secondMs } from '../../common/time/durations.ts';
import { askCompany } from './ask-company.ts';
import { readBootRecord } from './boot-record.ts';
import { listCompanies } from './companies.ts';
import { isHeld } from './is-held.ts';
import { leaveStop } from './left-stop.ts';
import { runningCompany } from './running-company.ts';

/** So long a company may take to start. One in repair never answers, and has no agents at work. */
const startMs = 10 * secondMs;
const againMs = 100;

/** By their names. In those that go on, agents may work. */
export interface OthersStopped {
  stopped: string[];
  goOn: string[];
}

/** The person's emergency stop is for the whole PC: an agent that moves its mouse may be of any company. */
export async function stopOtherCompanies(app: Pick<AppFacts, 'companies' | 'dataDir'>): Promise<OthersStopped> {
  const all = listCompanies(app);
  const names = companiesApart(all);
  const others = all
    .map(({ label, ...company }, at) => ({ ...company, name: names[at] ?? label }))
    .filter(({ current }) => !current);
  const outcomes = await Promise.all(others.map(({ folder }) => stop(folder, app)));
  const those = (outcome: Outcome) => others.flatMap(({ name }, at) => (outcomes[at] === outcome ? name : []));
  return { stopped: those('stopped'), goOn: those('goes on') };
}

type Outcome = 'stopped' | 'sleeps' | 'goes on';

/** Also one that is just starting, whose agents would begin to work afterwards. One that sleeps, or just ends, hears of it later. */
async function stop(folder: string, app: Pick<AppFacts, 'dataDir'>): Promise<Outcome> {
  for (const until = Date.now() + startMs; mayRun(folder) && Date.now() < until; await delay(againMs))
    if ((await askCompany(folder, 'work.stop'))?.result) return 'stopped';
  const isStarting = mayRun(folder) && readBootRecord(folder)?.phase === 'starting';
  if (isStarting || runningCompany(folder)) return 'goes on';
  const isLeft = attempt(() => {
    leaveStop(folder, app);
    return true;
  });
  return isLeft ? 'sleeps' : 'goes on';
}

/** One whose lock cannot be read keeps nobody from stopping the others. */
function mayRun(folder: string): boolean {
  return attempt(() => isHeld(folder)) !== false;
}
