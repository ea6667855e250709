import type { StoredFile } from '../../common/records/stored-file.ts';

/** What the runtime needs of the content-addressed file store so far. The store itself is not built yet. */
export interface FileStore {
  get(fileId: string): StoredFile | undefined;
  path(fileId: string): string;
}
