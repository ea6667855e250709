import { join } from 'node:path';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';
import { fetchStoredFile } from '../../sync/fetch-stored-file.ts';
import { fileGraceMs } from '../clean-up/file-reclaimer.ts';
import { readPdfText } from '../documents/pdf-text.ts';
import { linkMessage } from '../link-message.ts';
import { FileStore } from './file-store.ts';

export function buildFileStore(services: Services): FileStore {
  const { db, clock, log, paths, outside, bus } = services;
  for (const event of ['message.created', 'message.updated'] as const) {
    bus.on(event, (line) =>
      guarded(log, 'media link failed', () => linkMessage(services, line), { messageId: line.id }),
    );
  }
  return new FileStore({
    data: services.paths.data,
    db,
    clock,
    log,
    blobs: paths.blobs,
    settingsFile: join(paths.data, 'settings.json'),
    graceMs: fileGraceMs(outside.env),
    pdfText: (bytes) => readPdfText(paths, bytes),
    missing: (id) => fetchStoredFile(services, id),
  });
}
