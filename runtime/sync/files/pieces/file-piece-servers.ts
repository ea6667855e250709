import { existsSync } from 'node:fs';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { isFileId } from '../../../../common/ids.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import { cachedTranscript } from '../../../media/hearing/stored-transcript.ts';
import { bytesFrom, type FileBytes, type FilePiece, inText, readBytes } from '../../../media/store/file-pieces.ts';
import type { Services } from '../../../services.ts';
import { join, mostTogether, togetherOp } from './ask-together.ts';

/** Gives other PCs the files of one kind. */
export interface PieceServer {
  piece(request: JsonObject, caller: string): Promise<FileBytes | undefined>;
  /** Writes down at once what is there of the agent, which is about to move away. */
  now?(agentId: string): Promise<void>;
}

const flushMs = 10 * secondMs;
const longPiece = 64 * 1024;
const mostInAnswer = 2_000_000;
const mostAsked = 1000;

export function registerPieceServer({ sync }: Pick<Services, 'sync'>, op: string, server: PieceServer): () => void {
  sync.pieceServers.set(op, server);
  return () => void sync.pieceServers.delete(op);
}

/** Answers "sync.file", for the owner's own PCs alone. */
export async function serveFilePiece(
  services: Pick<Services, 'sync' | 'pcs' | 'files'>,
  request: JsonObject,
  caller: string,
): Promise<FileBytes | FilePiece | { pieces: unknown[] }> {
  if (!services.pcs.isOwnPc(caller)) throw new OstrelError('forbidden', "Files come only from the CEO's own PCs.");
  if (request.op === togetherOp) {
    const pieces = await piecesOf(services, asObjects(request.of), caller);
    return request.joined === true ? join(pieces) : { pieces: pieces.map((piece) => piece && inText(piece)) };
  }
  const piece = await pieceOf(services, request, caller);
  return request.raw === true ? piece : inText(piece);
}

/** Who gets nothing for one of them asks for it by itself, and hears why. */
async function piecesOf(services: Pick<Services, 'sync'>, requests: readonly JsonObject[], caller: string) {
  const pieces: (FileBytes | null)[] = [];
  let length = 0;
  for (const request of requests.slice(0, mostTogether)) {
    const piece = length < mostInAnswer ? await pieceOf(services, request, caller).catch(() => null) : null;
    length += piece?.data.length ?? 0;
    pieces.push(piece);
  }
  return pieces;
}

async function pieceOf(services: Pick<Services, 'sync'>, request: JsonObject, caller: string): Promise<FileBytes> {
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
      return files.get(id) && readBytes(files.path(id), Number(offset));
    },
  };
}

/** Which of the stored files that it names lie here: a "1" for each of them, else a "0". */
export function heldFilesServer({ files }: Pick<Services, 'files'>): PieceServer {
  return {
    async piece({ ids }) {
      const asked = Array.isArray(ids) ? ids.filter(isFileId).slice(0, mostAsked) : [];
      const marks = asked.map((id) => (files.get(id) && existsSync(files.path(id)) ? '1' : '0'));
      return bytesFrom(Buffer.from(marks.join('')), 0);
    },
  };
}

/** What was heard in a recording here. */
export function transcriptServer({ db }: Pick<Services, 'db'>): PieceServer {
  return {
    async piece({ id, offset }) {
      const text = cachedTranscript(db, asText(id));
      return text === undefined ? undefined : bytesFrom(Buffer.from(text), Number(offset));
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
