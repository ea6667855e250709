import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { isCompanyId } from '../../common/company-id.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, trimmed } from '../../common/json.ts';
import type { Company } from '../../common/records/company.ts';
import { parseSettingsText } from '../../common/settings/parse-settings-text.ts';
import { freeName } from '../../common/text/free-name.ts';
import { isThere } from '../files/is-there.ts';
import { readFileSync } from '../files/open-file.ts';
import { samePath } from '../files/path-keys.ts';

export const noCompanyText = 'There is no company with this id on this PC (companies.list).';

/** Lies in the folder of a company that was taken off this PC, until the folder is in the recycle bin. */
export const removalMark = 'company-removed.json';

/** The first company first. Empty when the host knows of no companies. */
export function listCompanies({ companies, dataDir }: Pick<AppFacts, 'companies' | 'dataDir'>): Company[] {
  if (!companies) return [];
  return [null, ...companyIds(companies.dir)]
    .map((id) => ({ id, folder: companyFolder(companies, id) }))
    .filter(({ folder }) => !existsSync(join(folder, removalMark)))
    .map(({ id, folder }) => {
      const name = nameIn(folder);
      const called = name ? { label: name } : { label: basename(folder), unnamed: true as const };
      return { id, ...called, folder, current: samePath(folder, dataDir) };
    });
}

/** The place of the first company may be empty. */
export function holdsCompany({ folder }: Pick<Company, 'folder'>): boolean {
  return existsSync(join(folder, 'ostrel.db'));
}

export function companyById(app: AppFacts, id: string | null): Company {
  const found = listCompanies(app).find((company) => company.id === id);
  if (!found) throw new OstrelError('not_found', noCompanyText);
  return found;
}

export function companyIds(dir: string): string[] {
  return (attempt(() => readdirSync(dir, { withFileTypes: true })) ?? [])
    .filter((entry) => isCompanyId(entry.name) && (entry.isDirectory() || isFolder(join(dir, entry.name))))
    .map(({ name }) => name)
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }));
}

/** Also through a link, by which a company lies on another drive. Not while that one is gone. */
export function isFolder(path: string): boolean {
  return attempt(() => statSync(path).isDirectory()) ?? false;
}

/** For a new company. Whatever stands under a name uses it up. */
export function freeCompanyId(dir: string): string {
  return freeName('company', (id) => id === 'company' || isThere(join(dir, id)));
}

export function companyFolder({ dir, first }: NonNullable<AppFacts['companies']>, id: string | null): string {
  return id === null ? first : join(dir, id);
}

/** What the person called the company in its settings. */
function nameIn(folder: string): string {
  const text = attempt(() => readFileSync(join(folder, 'settings.json'), 'utf8')) ?? '';
  const parsed = parseSettingsText(text);
  return 'data' in parsed ? trimmed(asObject(parsed.data.profile).company) : '';
}
