import { existsSync, mkdirSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { systemErrorCode } from '../../../common/errors.ts';
import { asObject, trimmed } from '../../../common/json.ts';
import { furtherCompanies, usualFolder } from '../../../machine/companies/company-folders.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Outside } from '../../outside/outside.ts';
import { UpgradeError } from '../data-file/upgrade-error.ts';
import { databaseFile } from '../data-paths.ts';
import { formerPlaces, notePlaces } from './former-places.ts';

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
  const last = lastWorkspace(dataDir, outside.home);
  if (last && isGone(last)) {
    const how = companies ? 'choose it' : 'choose it with --workspace';
    const message = `Connect the disk of your agents’ folder or ${how}: ${last} is missing.`;
    throw new UpgradeError('workspace_missing', message);
  }
  if (last && !samePath(last, shared)) return last;
  const among = dirname(dataDir);
  if (companies ? samePath(among, companies.dir) : basename(among) === furtherCompanies) return own;

  const note = noteIn(shared);
  const here = realOf(dataDir);
  const usual = usualFolder({ ...outside, platform: process.platform });
  const holder = [trimmed(asObject(readJsonFile(note)).folder), usual].find(
    (folder) => folder && (samePath(realOf(folder), here) || existsSync(databaseFile({ data: folder }))),
  );
  if (holder ? !samePath(realOf(holder), here) : existsSync(own)) return own;
  mkdirSync(shared, { recursive: true, mode: 0o700 });
  claim(shared, here);
  return shared;
}

/** From the next start on the company's agents work in that folder, which the person has chosen. */
export function takeWorkspace(dataDir: string, folder: string, home: string): void {
  claim(folder, realOf(dataDir));
  notePlaces({ workspace: folder, data: dataDir, home });
}

const noteIn = (workspace: string) => join(workspace, '.tamsel-company.json');

/** A folder that a company has had is never empty again, as the place of a disk is that isn't connected. */
function claim(workspace: string, company: string): void {
  writeFileAtomic(noteIn(workspace), `${JSON.stringify({ folder: company }, null, 2)}\n`);
}

/** Where the agents worked before this start, unless that is in the data folder. It has moved along with the home folder. */
function lastWorkspace(dataDir: string, home: string): string | undefined {
  const last = formerPlaces(dataDir).find(({ isGiven }) => !isGiven);
  if (!last || isInside(last.workspace, last.data)) return undefined;
  return isInside(last.workspace, last.home) ? join(home, relative(last.home, last.workspace)) : last.workspace;
}

function isInside(path: string, folder: string): boolean {
  return path.startsWith(folder + sep);
}

function isGone(folder: string): boolean {
  try {
    return readdirSync(folder).length === 0;
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '');
  }
}

function realOf(folder: string): string {
  return attempt(() => realpathSync(folder)) ?? folder;
}
