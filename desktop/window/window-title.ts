import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { companiesApart } from '../../common/org/companies-apart.ts';
import type { Settings } from '../../common/settings/settings.ts';
import { holdsCompany, listCompanies } from '../../machine/companies/companies.ts';

const appName = 'Tamsel';

interface Titled {
  /** Nothing for the first one. */
  company: string | null;
  app: Pick<AppFacts, 'companies' | 'dataDir'>;
  settings: Settings | undefined;
}

export function windowTitle(titled: Titled): string {
  const label = companyToTell(titled);
  return label ? `${appName} – ${label}` : appName;
}

/** The company's name, only where somebody could take it for another one. */
export function companyToTell({ company, app, settings }: Titled): string | undefined {
  const others = listCompanies(app).filter((other) => !other.current && holdsCompany(other));
  if (company === null && others.length === 0) return undefined;
  const own = { id: company, label: settings?.profile.company.trim() || company || 'First company' };
  return companiesApart([own, ...others])[0];
}
