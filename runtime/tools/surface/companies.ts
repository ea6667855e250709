import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { isCompanyId } from '../../../common/company-id.ts';
import type { AppFacts } from '../../storage/host/host-adapter.ts';
import { samePath } from '../../storage/path-keys.ts';
import { defineTool } from '../define-tool.ts';
import { reversibleEffect } from '../tool-effect.ts';

export interface Company {
  /** Null for the first company. */
  id: string | null;
  label: string;
  folder: string;
  current: boolean;
}

const removalMark = 'company-removed.json';

export const listCompaniesTool = defineTool({
  name: 'companies.list',
  description: 'Lists the companies on this PC, each with its own data folder.',
  fields: {},
  category: 'read',
  needs: {},
  describe: () => reversibleEffect('List the companies on this PC'),
  run: (_, { services }) => ({ companies: listCompanies(services.host.app) }),
});

/** The first company first. Empty when the host knows of no companies. */
export function listCompanies({ companies, dataDir }: AppFacts): Company[] {
  if (!companies) return [];
  return [null, ...companyIds(companies.dir)]
    .map((id) => ({ id, label: id ?? 'First company', folder: companyFolder(companies, id) }))
    .filter(({ folder }) => !existsSync(join(folder, removalMark)))
    .map((company) => ({ ...company, current: samePath(company.folder, dataDir) }));
}

export function companyFolder({ dir, first }: NonNullable<AppFacts['companies']>, id: string | null): string {
  return id === null ? first : join(dir, id);
}

export function companyIds(dir: string): string[] {
  return (attempt(() => readdirSync(dir, { withFileTypes: true })) ?? [])
    .filter((entry) => entry.isDirectory() && isCompanyId(entry.name))
    .map(({ name }) => name)
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }));
}
