import { setTimeout as delay } from 'node:timers/promises';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { leaveStop } from '../../../machine/companies/left-stop.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { isHeld } from '../data-folder/is-held.ts';
import { callCompanyRuntime } from './call-company-runtime.ts';

/** So long a company may take to start. One in repair never answers, and has no agents at work. */
const startMs = 10 * secondMs;
const againMs = 100;

/** The emergency stop is for the whole PC. Fails when another company goes on. */
export async function stopOtherCompanies(app: Pick<AppFacts, 'companies' | 'dataDir'>): Promise<void> {
  const others = listCompanies(app).filter(({ current }) => !current);
  const stopped = await Promise.all(others.map(({ folder }) => stops(folder, app)));
  const going = others.filter((_, at) => !stopped[at]).map(({ label }) => label);
  if (going.length > 0) throw new Error(`no answer from ${going.join(', ')}`);
}

/** Also one that is just starting, whose agents would begin to work afterwards, or just ending. */
async function stops(folder: string, app: Pick<AppFacts, 'dataDir'>): Promise<boolean> {
  for (const until = Date.now() + startMs; isHeld(folder) && Date.now() < until; await delay(againMs))
    if (await callCompanyRuntime(folder, 'work.stop')) return true;
  if (runningCompany(folder)) return false;
  leaveStop(folder, app);
  return true;
}
