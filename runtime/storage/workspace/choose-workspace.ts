import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { asObject, trimmed } from '../../../common/json.ts';
import { furtherCompanies, usualFolder } from '../../../machine/companies/company-folders.ts';
import { lossOf } from '../../../machine/files/lost-folder.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { UpgradeError } from '../data-file/upgrade-error.ts';
import { databaseFile } from '../data-paths.ts';
import { formerPlaces, notePlaces } from './former-places.ts';

interface CompanyPlace {
  dataDir: string;
  companies?: AppFacts['companies'];
  outside: { home: string; env: NodeJS.ProcessEnv };
  /** A person at this PC can be asked. */
  hasWindow: boolean;
}

/** One company of the PC works here, where the person finds its files at once; every other one in its own folder. */
export function homeWorkspace(home: string): string {
  return join(home, 'Ostrel');
}

/**
 * Where a company's agents work when nobody says it. The folder's holder is known by its place, so that a restore or a
 * new beginning there changes nothing.
 */
export function chooseWorkspace({ dataDir, companies, outside, hasWindow }: CompanyPlace): string {
  const [shared, own] = [homeWorkspace(outside.home), join(dataDir, 'workspace')];
  const last = lastWorkspace(dataDir, outside.home);
  const loss = last && lossOf(last);
  if (loss) {
    // Without a window nobody is there to be asked, and a container's home begins empty each time, but never while it runs.
    const isMeant = loss === 'emptied' || (loss === 'removed' && !hasWindow && !last.isTaken);
    if (!isMeant) throw new UpgradeError('workspace_missing', missingText(last.folder, hasWindow));
    claim(last.folder, realOf(dataDir));
    return last.folder;
  }
  if (last && !samePath(last.folder, shared)) return last.folder;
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

function missingText(folder: string, hasWindow: boolean): string {
  const how = hasWindow ? 'choose it' : 'choose it with --workspace';
  return `Connect the disk of your agents’ folder or ${how}: ${folder} is missing.`;
}

/** From the next start on the company's agents work in that folder, which the person has chosen. */
export function takeWorkspace(dataDir: string, folder: string, home: string): void {
  claim(folder, realOf(dataDir));
  notePlaces({ workspace: folder, data: dataDir, home });
}

/** For a folder that was removed: an empty one takes its place. Whether its disk is there. */
export function remakeWorkspace(dataDir: string, home: string): boolean {
  const last = lastWorkspace(dataDir, home);
  if (!last || lossOf(last) === 'disconnected') return false;
  takeWorkspace(dataDir, last.folder, home);
  return true;
}

const noteIn = (workspace: string) => join(workspace, '.tamsel-company.json');

/** A folder that a company has had is never empty again, as the place of a disk is that isn't connected. */
function claim(workspace: string, company: string): void {
  writeFileAtomic(noteIn(workspace), `${JSON.stringify({ folder: company }, null, 2)}\n`);
}

/** Where the agents worked before this start, unless that is in the data folder. It has moved along with the home folder. */
function lastWorkspace(
  dataDir: string,
  home: string,
): { folder: string; disk?: string; isTaken?: boolean } | undefined {
  const last = formerPlaces(dataDir).find(({ isGiven }) => !isGiven);
  if (!last || isInside(last.workspace, last.data)) return undefined;
  const { workspace, disk, isTaken } = last;
  const folder = isInside(workspace, last.home) ? join(home, relative(last.home, workspace)) : workspace;
  return { folder, disk, isTaken };
}

function isInside(path: string, folder: string): boolean {
  return path.startsWith(folder + sep);
}

function realOf(folder: string): string {
  return attempt(() => realpathSync(folder)) ?? folder;
}
