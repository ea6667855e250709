import { realpath, stat } from 'node:fs/promises';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { extensionOf, openNameOf, runnableExtension } from '../../media/opening/extensions.ts';
import { checkNetHost } from '../../media/opening/net-hosts.ts';
import { saveCopy } from '../../media/opening/save-copy.ts';
import { pathHere } from '../../media/paths/path-here.ts';
import { ownOriginal } from '../../media/vision/photos-for-others.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { accountsDirs } from '../../storage/data-paths.ts';
import type { Handler } from '../registrar.ts';
import { fileForCaller } from './read-files.ts';

export const openStoredFile: Handler<'files.open'> = async ({ id, reveal }, context) => {
  const file = await fileForCaller(context, id, true);
  const name = openNameOf(file);
  const reveals = reveal === true || extensionOf(name) === 'apk';
  if (!reveals) refuseRunnable(file.name, name);
  await context.services.host.openPath(await context.services.openCopies.of(file), reveals);
  return { ok: true };
};

export const saveStoredFile: Handler<'files.save'> = async ({ id, name }, context) => {
  const file = await fileForCaller(context, ownOriginal(context.services, id), true);
  return { path: await saveCopy(context.services, { ...file, name: name ?? file.name }) };
};

export const openPath: Handler<'files.openPath'> = async ({ reveal = false, path, anywhere }, { services }) => {
  const real = await realpath(pathHere(services, path)).catch(() => undefined);
  if (!real) throw new OstrelError('not_found', 'This file no longer exists.');
  if (!anywhere) requireOwnFolder(services.paths, real);
  checkNetHost(services.kv, real);
  if (!reveal) refuseRunnable(real);
  if (!reveal && (await isBareProgram(real))) forbid('This file can run as a program. Use "Show in folder" instead.');
  await services.host.openPath(real, reveal);
  return { ok: true };
};

function requireOwnFolder(paths: DataPaths, real: string): void {
  const liesIn = (folder: string) => pathWithin(folder, real);
  if (accountsDirs(paths).some(liesIn)) forbid('Account folders cannot be opened from here.');
  if (![paths.workspace, paths.data].some(liesIn)) {
    forbid('Only files in the workspace or the app data folder can be opened.');
  }
}

function refuseRunnable(...names: string[]): void {
  const extension = names.map((name) => runnableExtension(name)).find(Boolean);
  if (extension) forbid('This file type can run programs. Use "Show in folder" instead.', { extension });
}

async function isBareProgram(path: string): Promise<boolean> {
  if (process.platform === 'win32' || extensionOf(path)) return false;
  const stats = await stat(path);
  return stats.isFile() && (stats.mode & 0o111) !== 0;
}

function forbid(message: string, details?: JsonObject): never {
  throw new OstrelError('forbidden', message, { details });
}
