import { constants } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { systemErrorCode } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { downloadsFolder } from '../../../machine/files/downloads-folder.ts';
import { numberedPaths } from '../../../machine/files/numbered-paths.ts';
import { copyFile } from '../../../machine/files/open-file.ts';
import type { Services } from '../../services.ts';
import { openNameOf } from './extensions.ts';
import { localSource } from './open-copies.ts';

/** Into the person's downloads, where it is theirs for good. Gives its path. */
export async function saveCopy(services: Pick<Services, 'files' | 'outside'>, file: StoredFile): Promise<string> {
  const source = await localSource(services, file);
  const folder = downloadsFolder(services.outside.home);
  await mkdir(folder, { recursive: true });
  const paths = numberedPaths(folder, openNameOf(file));
  for (;;) {
    const path = paths.next().value;
    try {
      await copyFile(source, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      return path;
    } catch (error) {
      if (systemErrorCode(error) !== 'EEXIST') throw error;
    }
  }
}
