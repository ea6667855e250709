import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { companiesApart } from '../../common/org/companies-apart.ts';
import { writeFileSync } from '../files/open-file.ts';
import { listCompanies } from './companies.ts';
import { runningCompany } from './running-company.ts';

const file = (dataDir: string) => join(dataDir, 'in-call');

/** The person talks in a window of this company, or has ended it. */
export function markCall(dataDir: string, isInCall: boolean): void {
  attempt(() => (isInCall ? writeFileSync(file(dataDir), '') : rmSync(file(dataDir), { force: true })));
}

/** The other companies of this PC in which the person talks: they hear the same microphone. */
export function othersInCall(app: Pick<AppFacts, 'companies' | 'dataDir'>): string[] {
  const all = listCompanies(app);
  const names = companiesApart(all);
  return names.filter((_, at) => {
    const { current = true, folder = '' } = all[at] ?? {};
    return !current && existsSync(file(folder)) && runningCompany(folder) !== undefined;
  });
}
