import * as fs from 'node:fs';
import * as promises from 'node:fs/promises';
import { attempt } from '../../common/attempt.ts';
import { throwBadRequest } from '../../common/errors.ts';
import { refuseHeldFile } from './held-files.ts';

// Node's functions that open a file, for the places where others may have a hand in: an agent's shell can put a link to the
// running database under any name.

export const openSync = guarded(fs.openSync);
export const readFileSync = guarded(fs.readFileSync);
export const writeFileSync = guarded(fs.writeFileSync);
export const appendFileSync = guarded(fs.appendFileSync);
export const createReadStream = guarded(fs.createReadStream);
export const copyFileSync = guarded(fs.copyFileSync, 2);
export const cpSync = guarded(fs.cpSync, 2);

export const open = guardedLater(promises.open);
export const readFile = guardedLater(promises.readFile);
export const writeFile = guardedLater(promises.writeFile);
export const appendFile = guardedLater(promises.appendFile);
export const truncate = guardedLater(promises.truncate);
export const copyFile = guardedLater(promises.copyFile, 2);

type Opener = (...given: never[]) => unknown;

/** Looks at the first arguments. One that is no text is a file that was opened before. */
function guarded<Open extends Opener>(open: Open, paths = 1): Open {
  const guard = (...given: unknown[]) => {
    for (const path of given.slice(0, paths)) if (typeof path === 'string') refuseUnsafeFile(path);
    return Reflect.apply(open, undefined, given);
  };
  return guard as unknown as Open;
}

function guardedLater<Open extends Opener>(open: Open, paths?: number): Open {
  const guard = guarded<(...given: unknown[]) => unknown>(open as never, paths);
  return (async (...given: unknown[]) => guard(...given)) as unknown as Open;
}

function refuseUnsafeFile(path: string): void {
  const stats = attempt(() => fs.statSync(path, { throwIfNoEntry: false }));
  if (!stats) return;
  // A pipe may keep its reader waiting for ever.
  if (!stats.isFile()) throwBadRequest(`${path} is not a regular file.`);
  refuseHeldFile(path, stats);
}
