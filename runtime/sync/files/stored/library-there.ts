import { existsSync } from 'node:fs';
import { isFileId } from '../../../../common/ids.ts';
import { asNumber, asObjects, asText, tryParseJson } from '../../../../common/json.ts';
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
const [maxListBytes, mostKept] = [16 * mebibyte, 20_000];

/** Tells the person's other PCs what was added to the library here. */
export function libraryServer({ db }: Pick<Services, 'db'>): PieceServer {
  return {
    async piece({ offset }) {
      return bytesFrom(Buffer.from(JSON.stringify(new MediaRepo(db).kept())), Number(offset));
    },
  };
}

/** From then on these files are needed here too, and those that were taken out of that library no longer. */
export async function noteLibraryOf(services: Needs, pcId: string): Promise<void> {
  const { db, clock, files, kv, devices, sync } = services;
  const get = (offset: number) => askForPiece(devices, pcId, { op: 'library', offset });
  const pieces: Buffer[] = [];
  for await (const piece of readPieces({ get, most: maxListBytes })) pieces.push(piece);
  const kept: Kept[] = [];
  const listed = asObjects(tryParseJson(String(Buffer.concat(pieces)))).slice(0, mostKept);
  for (const { fileId, conversationId, name, mime, size } of listed) {
    if (!isFileId(fileId)) continue;
    kept.push({ id: fileId, chatId: asText(conversationId) || undefined });
    // This PC may have cleaned it away before.
    const file = { id: fileId, name: cleanFileName(asText(name)), mime: asText(mime), size: asNumber(size) ?? 0 };
    if (!files.get(fileId)) new FileRepo(db).insert({ ...file, createdAt: clock.now() });
  }
  const before = keptBy(kv, pcId);
  if (JSON.stringify(before) === JSON.stringify(kept)) return;
  kv.set(libraryOfOthers, pcId, kept, clock.now());
  const ids = new Set(kept.map(({ id }) => id));
  files.reclaim(before.flatMap(({ id }) => (ids.has(id) ? [] : id)));
  sync.elsewhere.named([...ids]);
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
