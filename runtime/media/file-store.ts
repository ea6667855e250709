export interface StoredFile {
  /** The SHA-256 of the content. */
  id: string;
  name: string;
  mime: string;
  size: number;
  createdAt: number;
}

/** What the runtime needs of the content-addressed file store so far. The store itself is not built yet. */
export interface FileStore {
  get(fileId: string): StoredFile | undefined;
  path(fileId: string): string;
}
