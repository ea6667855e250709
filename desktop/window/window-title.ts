import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { companiesApart } from '../../common/org/companies-apart.ts';
import type { Settings } from '../../common/settings/settings.ts';
import { listCompanies } from '../../machine/companies/companies.ts';

const appName = 'Tamsel';

interface Named {
  /** Nothing for the first one. */
  company: string | null;
  app: Pick<AppFacts, 'companies' | 'dataDir'>;
  settings: Settings | undefined;
}

/** What to call the company where somebody could take it for another one of this PC; nothing where it is the only one. */
export function nameBesideOthers({ company, app, settings }: Named): string | undefined {
  const others = listCompanies(app).filter(({ current }) => !current);
  if (company === null && others.length === 0) return undefined;
  const own = { id: company, label: settings?.profile.company.trim() || company || 'First company' };
  return companiesApart([own, ...others])[0];
}

export function windowTitle(company: Named): string {
  const name = nameBesideOthers(company);
  return name ? `${appName} – ${name}` : appName;
}
