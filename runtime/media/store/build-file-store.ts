import type { Services } from '../../services.ts';
import type { FetchStoredFileNeeds } from '../../sync/fetch-stored-file.ts';
import { fetchStoredFile } from '../../sync/fetch-stored-file.ts';
import { fileGraceMs } from '../clean-up/file-reclaimer.ts';
import { scanMemoryBlobs } from '../clean-up/memory-blobs.ts';
import { scanWorkspacePages } from '../clean-up/workspace-pages.ts';
import { documentPart } from '../documents/document-text.ts';
import { unreadAttachment } from '../documents/pdf-text.ts';
import { FileStore } from './file-store.ts';

export function buildFileStore(services: FetchStoredFileNeeds & Pick<Services, 'outside' | 'knowledge'>): FileStore {
  const { db, clock, log, paths, outside } = services;
  return new FileStore({
    folders: paths,
    db,
    clock,
    log,
    blobs: paths.blobs,
    graceMs: fileGraceMs(outside.env),
    documentText: async (bytes, mime) => (await documentPart(paths, bytes, mime, 1, { unread: unreadAttachment })).text,
    stored(file) {
      services.sync.elsewhere.forget(file.id);
      services.media.onFileStored(file);
    },
    removed(id) {
      services.sync.elsewhere.forget(id);
      services.media.onFileRemoved(id);
    },
    isComing: (id) => services.sync.elsewhere.has(id),
    named: (ids) => services.sync.gatherer.named(ids),
    async readNotes() {
      await scanMemoryBlobs(db, services.knowledge.memory.root, clock.now());
      await scanWorkspacePages(db, paths.workspace, clock.now());
    },
    hearLibraries: () => services.sync.gatherer.hearLibraries(),
    missing: (id, by) => fetchStoredFile(services, id, by),
  });
}
