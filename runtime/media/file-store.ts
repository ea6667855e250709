import type { Attachment } from '../../common/records/message.ts';
import type { StoredFile } from '../../common/records/stored-file.ts';

/** A file that is not stored yet: its bytes, or where it lies. */
export interface HandedFile {
  name: string;
  mime?: string;
  dataBase64?: string;
  path?: string;
}

/** What the runtime needs of the content-addressed file store so far. The store itself is not built yet. */
export interface FileStore {
  get(fileId: string): StoredFile | undefined;
  path(fileId: string): string;
  /** The same path, once missing bytes were asked of the linked PCs. */
  local(fileId: string): Promise<string>;
  text(fileId: string, maxChars?: number): Promise<string | undefined>;
  put(bytes: Uint8Array, name?: string, mime?: string): Promise<StoredFile>;
  /** Queues files for deletion once nothing refers to them. */
  reclaim(fileIds: string[], notBefore?: number): void;
  reconcileOrphans(): void;
  /** The media library's files that are linked to a chat. */
  fileIdsIn(chatId: string): string[];
  /** Stores the files that the blocks of an agent's line name, and points the blocks at them. */
  rewriteFileBlocks(line: {
    body: string;
    agentId: string;
  }): Promise<{ body: string; notes: string[]; files: StoredFile[] }>;
  /** `refs` are workspace paths, or ids of stored files that the agent may see. */
  attachmentsFromRefs(agentId: string, refs: string[]): Promise<{ attachments: Attachment[]; errors: string[] }>;
  attachmentsFromUploads(files: HandedFile[]): Promise<{ attachments: Attachment[]; errors: string[] }>;
}
