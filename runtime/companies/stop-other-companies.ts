import { companiesApart } from '../../common/org/companies-apart.ts';
import type { WorkState } from '../../common/records/work-state.ts';
import { secondMs } from '../../common/time/durations.ts';
import { listCompanies } from '../../machine/companies/companies.ts';
import { leaveStop } from '../../machine/companies/left-stop.ts';
import { runningCompany } from '../../machine/companies/running-company.ts';
import { callCompany } from '../net/outgoing/call-company.ts';
import type { Services } from '../services.ts';

const answerMs = 5 * secondMs;

/** The person's emergency stop is for the whole PC: an agent that moves its mouse may be of any company. */
export async function stopOtherCompanies({
  host,
}: Pick<Services, 'host'>): Promise<Pick<WorkState, 'alsoStopped' | 'unreached'>> {
  const all = listCompanies(host.app);
  const names = companiesApart(all);
  const others = all
    .map((company, at) => ({ ...company, name: names[at] ?? company.label, runs: runningCompany(company.folder) }))
    .filter(({ current }) => !current);
  const stops = others.map(async ({ folder, runs }) => {
    if (runs) await callCompany(folder, 'work.stop', {}, { timeoutMs: answerMs });
    else leaveStop(folder, host.app);
  });
  const answers = await Promise.allSettled(stops);
  const those = (status: 'fulfilled' | 'rejected') => others.filter((_, at) => answers[at]?.status === status);
  return {
    alsoStopped: those('fulfilled').flatMap(({ runs, name }) => (runs ? name : [])),
    unreached: those('rejected').map(({ name }) => name),
  };
}
