import { constants } from 'node:fs';
import { access, readdir, stat } from 'node:fs/promises';
import { open } from '../../../machine/files/open-file.ts';

/** What the finder asks of the disk. Nothing here fails: what cannot be read is not there. */
export interface ProgramFiles {
  /** When a file was last changed; nothing for anything that is no file. */
  changedAt(path: string): Promise<number | undefined>;
  isExecutable(path: string): Promise<boolean>;
  /** The first 4096 characters. */
  head(path: string): Promise<string>;
  folders(path: string): Promise<string[]>;
}

export const diskFiles: ProgramFiles = {
  async changedAt(path) {
    const stats = await stat(path).catch(() => undefined);
    return stats?.isFile() ? stats.mtimeMs : undefined;
  },
  isExecutable: (path) =>
    access(path, constants.X_OK).then(
      () => true,
      () => false,
    ),
  async head(path) {
    const file = await open(path).catch(() => undefined);
    const read = await file?.read({ buffer: Buffer.alloc(4096) }).catch(() => undefined);
    await file?.close();
    return read?.buffer.toString('utf8', 0, read.bytesRead) ?? '';
  },
  async folders(path) {
    const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  },
};
