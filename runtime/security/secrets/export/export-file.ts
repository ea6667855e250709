import { closeSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { systemErrorCode } from '../../../../common/errors.ts';
import { downloadsFolder } from '../../../../machine/files/downloads-folder.ts';
import { numberedPaths } from '../../../../machine/files/numbered-paths.ts';
import { openSync, writeFileSync } from '../../../../machine/files/open-file.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import type { Services } from '../../../services.ts';

/** Where an export goes. Never into the data folder, which agents read and backups copy. */
export function exportTarget(
  { paths, outside }: Pick<Services, 'paths' | 'outside'>,
  file: string | undefined,
  name: string,
): string {
  if (!file || pathWithin(paths.data, file)) return join(downloadsFolder(outside.home), name);
  return attempt(() => statSync(file))?.isDirectory() ? join(file, name) : file;
}

/** Writes a new file that only the person can read, numbered when the name is taken, and gives its path. */
export function writeExportFile(target: string, text: string): string {
  mkdirSync(dirname(target), { recursive: true });
  const paths = numberedPaths(dirname(target), basename(target));
  for (;;) {
    const file = paths.next().value;
    const handle = openNew(file);
    if (handle === undefined) continue;
    try {
      writeFileSync(handle, text);
      return file;
    } catch (error) {
      rmSync(file, { force: true });
      throw error;
    } finally {
      closeSync(handle);
    }
  }
}

function openNew(file: string): number | undefined {
  try {
    return openSync(file, 'wx', 0o600);
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') return undefined;
    throw error;
  }
}
