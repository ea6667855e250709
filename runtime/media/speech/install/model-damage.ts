import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { readFile, writeFile } from '../../../../machine/files/open-file.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';
import type { Services } from '../../../services.ts';
import { sha256OfFile } from '../../store/file-pieces.ts';
import type { InstallableModel } from './installed-model.ts';
import { markUninstalled } from './installed-model.ts';

const checksumsName = '.checksums.json';

/** The catalogue knows only the archive's checksum, so those of its files are noted when they are unpacked. */
export async function noteChecksums(dataDir: string, model: InstallableModel): Promise<void> {
  await writeFile(join(speechModelDir(dataDir, model), checksumsName), await checksumsOf(dataDir, model));
}

/**
 * A model whose files changed since its install stops counting as installed, so that it can be downloaded again.
 * One that failed for another reason, such as short memory, stays. Says whether it was damaged.
 */
export async function discardIfDamaged(
  { paths, log }: Pick<Services, 'paths' | 'log'>,
  model: InstallableModel,
): Promise<boolean> {
  try {
    const noted = await readFile(join(speechModelDir(paths.data, model), checksumsName), 'utf8');
    if (noted === (await checksumsOf(paths.data, model))) return false;
  } catch {
    return false;
  }
  log.info('local speech model is damaged', { model: model.id });
  attempt(() => markUninstalled(paths.data, model));
  return true;
}

async function checksumsOf(dataDir: string, model: InstallableModel): Promise<string> {
  const folder = speechModelDir(dataDir, model);
  return JSON.stringify(await Promise.all(model.files.map((file) => sha256OfFile(join(folder, file)))));
}
