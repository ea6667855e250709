import { existsSync } from 'node:fs';
import { batchesOf } from '../../../../common/batches.ts';
import { isFileId } from '../../../../common/ids.ts';
import { asNumber, asObjects, asText, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { libraryOfOthers } from '../../../media/clean-up/library-of-others.ts';
import { MediaRepo } from '../../../media/media-repo.ts';
import { cleanFileName } from '../../../media/store/clean-file-name.ts';
import { bytesFrom } from '../../../media/store/file-pieces.ts';
import { FileRepo } from '../../../media/store/file-repo.ts';
import type { Services } from '../../../services.ts';
import { askForPiece } from '../pieces/ask-together.ts';
import type { PieceServer } from '../pieces/file-piece-servers.ts';
import { readPieces } from '../pieces/read-pieces.ts';

type Needs = Pick<Services, 'db' | 'clock' | 'files' | 'media' | 'kv' | 'devices' | 'sync'>;

interface Kept {
  id: string;
  /** Whose agents may use it. */
  chatId?: string;
}

/** A stolen PC may say anything. */
const [maxListBytes, mostKept, maxChatIdChars] = [16 * mebibyte, 20_000, 100];
const askedAtOnce = 1000;

/** Tells the person's other PCs what was added to the library here, and of those that they name which were deleted. */
export function libraryServer({ db }: Pick<Services, 'db'>): PieceServer {
  return {
    async piece({ offset, deleted }) {
      const media = new MediaRepo(db);
      const asked = Array.isArray(deleted) ? deleted.filter(isFileId).slice(0, askedAtOnce) : undefined;
      const answer = asked ? [...media.deletedAmong(asked)] : media.kept();
      return bytesFrom(Buffer.from(JSON.stringify(answer)), Number(offset));
    },
  };
}

/**
 * From then on these files are needed here too, and those that were deleted there no longer. What that PC merely doesn't name any
 * more stays: it may have lost its data, or got older ones back.
 */
export async function noteLibraryOf(services: Needs, pcId: string): Promise<void> {
  const { db, clock, files, kv, sync } = services;
  const listed = asObjects(await listFrom(services, pcId, {}));
  const before = keptBy(kv, pcId);
  const named = new Set(listed.map(({ fileId }) => fileId));
  const unnamed = before.flatMap(({ id }) => (named.has(id) ? [] : id));
  const deleted = new Set<unknown>();
  for (const ids of batchesOf(unnamed, askedAtOnce))
    for (const id of await listFrom(services, pcId, { deleted: ids })) deleted.add(id);
  const kept = new Map(before.flatMap((file) => (named.has(file.id) || deleted.has(file.id) ? [] : [[file.id, file]])));
  kv.together(() => {
    for (const { fileId, conversationId, name, mime, size } of listed) {
      if (!isFileId(fileId) || kept.size >= mostKept) continue;
      kept.set(fileId, { id: fileId, chatId: asText(conversationId).slice(0, maxChatIdChars) || undefined });
      // This PC may have cleaned it away before.
      const file = { id: fileId, name: cleanFileName(asText(name)), mime: asText(mime), size: asNumber(size) ?? 0 };
      if (!files.get(fileId)) new FileRepo(db).insert({ ...file, createdAt: clock.now() });
    }
  });
  const now = [...kept.values()];
  if (JSON.stringify(before) === JSON.stringify(now)) return;
  kv.set(libraryOfOthers, pcId, now, clock.now());
  files.reclaim(unnamed.filter((id) => deleted.has(id)));
  sync.elsewhere.named([...kept.keys()]);
}

/** Fails unless it came whole. */
async function listFrom({ devices }: Needs, pcId: string, request: JsonObject): Promise<unknown[]> {
  const get = (offset: number) => askForPiece(devices, pcId, { op: 'library', ...request, offset });
  const pieces: Buffer[] = [];
  for await (const piece of readPieces({ get, most: maxListBytes })) pieces.push(piece);
  const list = tryParseJson(String(Buffer.concat(pieces)));
  if (!Array.isArray(list)) throw new Error('the list came in part');
  return list;
}

/** What had been added to the library of a PC that was removed goes on in this one. */
export function keepLibrariesOfRemoved(services: Needs & Pick<Services, 'pcs'>): void {
  const { kv, pcs } = services;
  for (const pcId of kv.keys(libraryOfOthers))
    if (pcs.store.get(pcId)?.status === 'revoked') keepLibraryOf(services, pcId);
}

function keepLibraryOf({ kv, files, media }: Needs, pcId: string): void {
  for (const { id, chatId } of keptBy(kv, pcId)) {
    const file = files.get(id);
    if (!file || !existsSync(files.path(id))) continue;
    media.record(file, chatId);
    media.library.keep(id);
  }
  kv.delete(libraryOfOthers, pcId);
}

function keptBy(kv: Services['kv'], pcId: string): Kept[] {
  return kv.get<Kept[]>(libraryOfOthers, pcId) ?? [];
}
