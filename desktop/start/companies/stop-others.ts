import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../../common/attempt.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { readBootRecord } from '../../../machine/companies/boot-record.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { isHeld } from '../data-folder/is-held.ts';
import { callCompanyRuntime } from './call-company-runtime.ts';

/** So long a company may take to start. One in repair never answers, and has no agents at work. */
const startMs = 10 * secondMs;
const againMs = 100;

/** The emergency stop is for the whole PC. Fails when another company goes on. */
export async function stopOtherCompanies(app: Pick<AppFacts, 'companies' | 'dataDir'>): Promise<void> {
  const others = listCompanies(app).filter(({ current, folder }) => !current && mayRun(folder));
  const stopped = await Promise.all(others.map(({ folder }) => stops(folder)));
  const going = others.filter((_, at) => !stopped[at]).map(({ label }) => label);
  if (going.length > 0) throw new Error(`no answer from ${going.join(', ')}`);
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
