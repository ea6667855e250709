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

export function windowTitle(titled: Titled): string {
  const label = companyToTell(titled);
  return label ? `${appName} – ${label}` : appName;
}

/** The company's name, only where somebody could take it for another one. */
export function companyToTell({ company, companies, settings }: Titled): string | undefined {
  const isOneOfMany = company !== null || (companies !== undefined && companyIds(companies.dir).length > 0);
  return (isOneOfMany && (settings?.profile.company.trim() || company)) || undefined;
}
