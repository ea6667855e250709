import { cpSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import type { Log } from '../../../machine/log/log.ts';
import { type CompanyPaths, placeOfEntry } from '../places.ts';
import { unusedPath } from '../unused-path.ts';
import type { ExchangePlan } from './restore-marker.ts';

/** Where the copy lies until it is whole. No backup holds a name that ends so. */
export function copyFolder({ data }: CompanyPaths): string {
  return join(data, 'restored.part');
}

/**
 * Puts the copy in the company's place. Each entry's own state says what is left to do, so after a cut the same call
 * goes on: an entry is done when the copy has it no more.
 */
export function exchange(paths: CompanyPaths, plan: ExchangePlan): void {
  for (const entry of plan.gone) setAside(stations(paths, plan, entry));
  for (const entry of plan.entries) {
    const way = stations(paths, plan, entry);
    if (!isThere(way.copy)) continue;
    setAside(way);
    move(way.copy, way.live);
  }
}

/** Takes back whatever `exchange` has done. Says whether the old company is whole again. */
export function undoExchange(paths: CompanyPaths, plan: ExchangePlan, log: Log): boolean {
  const failed = [...plan.entries, ...plan.gone].filter((entry) => {
    const way = stations(paths, plan, entry);
    try {
      if (plan.entries.includes(entry) && !isThere(way.copy) && isThere(way.live)) move(way.live, way.copy);
      if (isThere(way.aside)) {
        // An empty folder that the start has made meanwhile.
        if (isThere(way.live)) move(way.live, unusedPath(way.aside));
        move(way.aside, way.live);
      }
      return false;
    } catch (error) {
      log.error('restore rollback failed', { name: entry, fallback: plan.before, error: errorText(error) });
      return true;
    }
  });
  return failed.length === 0;
}

interface Stations {
  copy: string;
  live: string;
  aside: string;
}

function stations(paths: CompanyPaths, { before }: ExchangePlan, entry: string): Stations {
  return {
    copy: join(copyFolder(paths), entry),
    live: placeOfEntry(paths, entry).path,
    aside: join(paths.data, before, entry),
  };
}

function setAside({ live, aside }: Stations): void {
  if (isThere(live)) move(live, unusedPath(aside));
}

function move(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true, mode: 0o700 });
  try {
    renameSync(from, to);
  } catch (error) {
    if (systemErrorCode(error) !== 'EXDEV') throw error;
    moveToOtherDisk(from, to);
  }
}

/** The workspace may lie on another disk. Whatever cuts this off, neither path ever holds a part of the whole. */
function moveToOtherDisk(from: string, to: string): void {
  const [arriving, leaving] = [`${to}.part`, `${from}.part`];
  rmSync(arriving, { recursive: true, force: true });
  try {
    cpSync(from, arriving, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
  } catch (error) {
    attempt(() => rmSync(arriving, { recursive: true, force: true }));
    throw error;
  }
  renameSync(arriving, to);
  rmSync(leaving, { recursive: true, force: true });
  renameSync(from, leaving);
  attempt(() => rmSync(leaving, { recursive: true, force: true }));
}
