import { asObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import {
  heldFilesServer,
  registerPieceServer,
  serveFilePiece,
  storedFileServer,
  transcriptServer,
} from './pieces/file-piece-servers.ts';
import { libraryServer } from './stored/library-there.ts';

/** Gives the person's other PCs the bytes of files. */
export function serveFiles(services: Pick<Services, 'db' | 'pcs' | 'sync' | 'files' | 'devices'>): () => void {
  services.devices.register('sync.file', async (request, caller) => {
    const piece = await serveFilePiece(services, asObject(request), caller);
    services.sync.links.gavePiece(caller);
    return piece;
  });
  const stops = [
    registerPieceServer(services, 'blob', storedFileServer(services)),
    registerPieceServer(services, 'held', heldFilesServer(services)),
    registerPieceServer(services, 'library', libraryServer(services)),
    registerPieceServer(services, 'words', transcriptServer(services)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
