import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../common/attempt.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { companiesApart } from '../../common/org/companies-apart.ts';
import { secondMs } from '../../common/time/durations.ts';
import { readBootRecord } from './boot-record.ts';
import { callCompanyRuntime } from './call-company-runtime.ts';
import { listCompanies } from './companies.ts';
import { isHeld } from './is-held.ts';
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
    .filter(({ current, folder }) => !current && mayRun(folder));
  const answers = await Promise.all(others.map(({ folder }) => stops(folder)));
  const those = (stopped: boolean) => others.flatMap(({ name }, at) => (answers[at] === stopped ? name : []));
  return { stopped: those(true), goOn: those(false) };
}

/** Also one that is just starting, whose agents would begin to work afterwards, or just ending. */
async function stops(folder: string): Promise<boolean> {
  for (const until = Date.now() + startMs; mayRun(folder) && Date.now() < until; await delay(againMs))
    if (await callCompanyRuntime(folder, 'work.stop')) return true;
  const isStarting = mayRun(folder) && readBootRecord(folder)?.phase === 'starting';
  return !isStarting && !runningCompany(folder);
}

/** One whose lock cannot be read keeps nobody from stopping the others. */
function mayRun(folder: string): boolean {
  return attempt(() => isHeld(folder)) !== false;
}
