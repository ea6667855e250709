import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { callCompanyRuntime } from './call-company-runtime.ts';

/** The emergency stop is for the whole PC. Fails when another company goes on. */
export async function stopOtherCompanies(app: Pick<AppFacts, 'companies' | 'dataDir'>): Promise<void> {
  const others = listCompanies(app).filter(({ current, folder }) => !current && runningCompany(folder));
  const stopped = await Promise.all(others.map(({ folder }) => callCompanyRuntime(folder, 'work.stop')));
  const going = others.filter((_, at) => !stopped[at]).map(({ label }) => label);
  if (going.length > 0) throw new Error(`no answer from ${going.join(', ')}`);
}
