import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { asNumber, asText, type JsonObject } from '../../../../common/json.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import { type FilePiece, readChunk } from '../../../media/store/file-pieces.ts';
import type { Services } from '../../../services.ts';

/** Gives other PCs the files of one kind. */
export interface PieceServer {
  piece(request: JsonObject, caller: string): Promise<FilePiece | undefined>;
  /** Writes down at once what is there of the agent, which is about to move away. */
  now?(agentId: string): Promise<void>;
}

const flushMs = 10 * secondMs;
const longPiece = 64 * 1024;

export function registerPieceServer({ sync }: Pick<Services, 'sync'>, op: string, server: PieceServer): () => void {
  sync.pieceServers.set(op, server);
  return () => void sync.pieceServers.delete(op);
}

/** Answers "sync.file", for the owner's own PCs alone. */
export async function serveFilePiece(
  services: Pick<Services, 'sync' | 'pcs' | 'files'>,
  request: JsonObject,
  caller: string,
): Promise<FilePiece> {
  if (!services.pcs.isOwn(caller)) throw new OstrelError('forbidden', "Files come only from the CEO's own PCs.");
  const server = services.sync.pieceServers.get(asText(request.op));
  const offset = asNumber(request.offset);
  if (!server && ['home', 'browser'].includes(asText(request.op))) throw notHere();
  if (!server || offset === undefined || offset < 0) throwBadRequest('Unknown file sync request.');
  const piece = await server.piece(request, caller);
  // Several are asked for at once, and to send one takes a while.
  if (piece && piece.data.length > longPiece) await nextRound();
  return piece ?? Promise.reject(notHere());
}

/** A stored file, as long as the company has it. */
export function storedFileServer({ files }: Pick<Services, 'files'>): PieceServer {
  return {
    async piece({ id, offset }) {
      if (typeof id !== 'string') throwBadRequest('Unknown file sync request.');
      return files.get(id) && readChunk(files.path(id), Number(offset));
    },
  };
}

/** So that the PC to which the agent moves has all that is here. Waits no longer than some seconds. */
export async function flushAgentFiles({ sync }: Pick<Services, 'sync'>, agentId: string): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, flushMs).unref();
  });
  const all = async () => {
    await Promise.allSettled([...sync.pieceServers.values()].map((server) => server.now?.(agentId)));
    await sync.links.flush();
  };
  await Promise.race([all().catch(() => {}), late]);
  clearTimeout(timer);
}

function notHere(): OstrelError {
  return new OstrelError('not_found', 'That file is not here.');
}
