import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import type { Settings } from '../../common/settings/settings.ts';
import { companyIds } from '../../machine/companies/companies.ts';

const appName = 'Tamsel';

interface Titled {
  /** Nothing for the first one. */
  company: string | null;
  companies?: AppFacts['companies'];
  settings: Settings | undefined;
}

/** Names the company only where somebody could take it for another one. */
export function windowTitle({ company, companies, settings }: Titled): string {
  const isOneOfMany = company !== null || (companies !== undefined && companyIds(companies.dir).length > 0);
  const label = settings?.profile.company.trim() || company;
  return isOneOfMany && label ? `${appName} – ${label}` : appName;
}
