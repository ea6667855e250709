import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { asObject, trimmed } from '../../../common/json.ts';
import { furtherCompanies, usualFolder } from '../../../machine/companies/company-folders.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Outside } from '../../outside/outside.ts';
import { databaseFile } from '../data-paths.ts';

interface CompanyPlace {
  dataDir: string;
  companies?: AppFacts['companies'];
  outside: Pick<Outside, 'home' | 'env'>;
}

/** One company of the PC works here, where the person finds its files at once; every other one in its own folder. */
export function homeWorkspace(home: string): string {
  return join(home, 'Ostrel');
}

/**
 * Where a company's agents work when nobody says it. The folder's holder is known by its place, so that a restore or a
 * new beginning there changes nothing.
 */
export function chooseWorkspace({ dataDir, companies, outside }: CompanyPlace): string {
  const [shared, own] = [homeWorkspace(outside.home), join(dataDir, 'workspace')];
  const among = dirname(dataDir);
  if (companies ? samePath(among, companies.dir) : basename(among) === furtherCompanies) return own;

  const note = join(shared, '.tamsel-company.json');
  const here = realOf(dataDir);
  const usual = usualFolder({ ...outside, platform: process.platform });
  const holder = [trimmed(asObject(readJsonFile(note)).folder), usual].find(
    (folder) => folder && (samePath(realOf(folder), here) || existsSync(databaseFile({ data: folder }))),
  );
  if (holder ? !samePath(realOf(holder), here) : existsSync(own)) return own;
  mkdirSync(shared, { recursive: true, mode: 0o700 });
  writeFileAtomic(note, `${JSON.stringify({ folder: here }, null, 2)}\n`);
  return shared;
}

function realOf(folder: string): string {
  return attempt(() => realpathSync(folder)) ?? folder;
}
