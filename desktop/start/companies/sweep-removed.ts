import { existsSync, mkdirSync, readdirSync, realpathSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { errorText } from '../../../common/errors.ts';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { companyFolder, companyIds, removalMark } from '../../../machine/companies/companies.ts';
import { instanceLock, isHeld } from '../../../machine/companies/is-held.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { freePath } from '../../../machine/files/numbered-paths.ts';
import { isRemoved, readRemovalMark } from './removal-mark.ts';

export interface SweepOptions {
  companies: NonNullable<AppFacts['companies']>;
  /** Of this process, which is never swept by itself. */
  company: string | null;
  trash(path: string): Promise<void>;
  /** Has the system start that company no longer. */
  dropSignInEntries(company: string | null, folder: string): Promise<void>;
  notify(title: string, body: string): void;
  log(line: string): void;
  waitMs?: number;
}

/** A failure is told to the person who has just removed the company, and not again at every start. */
const recentMs = hourMs;
const tries = 120;

/** Moves the folders of the companies that were taken off this PC to the recycle bin, also of those taken off meanwhile. */
export async function sweepRemoved(options: SweepOptions): Promise<void> {
  const { companies, company } = options;
  const tried = new Set([company]);
  const isDue = (id: string | null) =>
    !tried.has(id) && isRemoved(companyFolder(companies, id)) && (id !== null || dataOfFirst(companies).length > 0);
  const next = () => [null, ...companyIds(companies.dir)].find(isDue);
  for (let id = next(); id !== undefined; id = next()) {
    tried.add(id);
    await sweep(id, companyFolder(companies, id), options);
  }
}

async function sweep(id: string | null, folder: string, options: SweepOptions): Promise<void> {
  const { companies, trash, dropSignInEntries, notify, log, waitMs = secondMs } = options;
  const { at, name = id ?? 'The first company' } = readRemovalMark(folder);
  const label = id ?? 'first';
  const failed = (why: string, body: string) => {
    log(`company ${label} not removed: ${why}`);
    if (at !== undefined && Date.now() - at < recentMs) notify('Company not removed', body);
  };

  let left = tries;
  for (; isHeld(folder); left--) {
    if (left === 0) {
      const later = 'so its folder stays here. It goes to the recycle bin at the next start.';
      return failed('it still runs', `${name} did not end, ${later}`);
    }
    await delay(waitMs);
  }
  await delay(3 * waitMs);
  await dropSignInEntries(id, folder).catch((error) =>
    log(`company ${label}: start at sign-in not removed: ${errorText(error)}`),
  );
  let leaving: string | undefined;
  for (; ; left--) {
    try {
      // Where a company lies on another drive, its folder here is a link.
      leaving ??= id === null ? moveFirstAside(companies) : realpathSync(folder);
      await trash(leaving);
      if (id !== null) rmSync(folder, { force: true });
      break;
    } catch (error) {
      if (id !== null && !existsSync(folder)) break;
      if (left <= 0) {
        const body = `The recycle bin did not take ${name}. Its folder stays in ${leaving ?? folder}.`;
        return failed(`${errorText(error)} (${leaving ?? folder})`, body);
      }
      await delay(waitMs);
    }
  }
  log(`company ${label} moved to the recycle bin`);
  notify('Company removed', `${name} is in the recycle bin.`);
}

/** The app starts from the first company's folder, so that one stays, marked as no company. */
function dataOfFirst({ first }: SweepOptions['companies']): string[] {
  return readdirSync(first).filter((entry) => entry !== removalMark && join(first, entry) !== instanceLock(first));
}

/** Gives the new folder. */
function moveFirstAside(companies: SweepOptions['companies']): string {
  const { first, dir } = companies;
  const lock = holdFile(instanceLock(first));
  if (!lock) throw new Error('the company was opened again');
  const name = `${basename(first)} – removed ${new Date().toISOString().slice(0, 10)}`;
  const aside = freePath(dir, name, { isFolder: true });
  mkdirSync(aside, { recursive: true });
  const moved: string[] = [];
  try {
    for (const entry of dataOfFirst(companies)) {
      renameSync(join(first, entry), join(aside, entry));
      moved.push(entry);
    }
    return aside;
  } catch (error) {
    for (const entry of moved.reverse()) renameSync(join(aside, entry), join(first, entry));
    rmdirSync(aside);
    throw error;
  } finally {
    lock.close();
  }
}
