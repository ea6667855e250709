import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mebibyte } from '../../../../common/sizes.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { realPathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import { type DocumentPart, documentPart, maxPdfBytes } from '../../../media/documents/document-text.ts';
import type { AgentInTurn } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { accountsDirs } from '../../../storage/data-paths.ts';
import { readStart } from '../../../tools/files/read-start.ts';
import { decodeText } from '../../../tools/files/text-encoding.ts';
import { readsUnasked } from '../../finder/note-reader.ts';
import type { MeaningDoc, Piece } from '../meaning-doc.ts';
import { chunkText } from './chunk-text.ts';
import { absolutePlace, fileVersion, lookAt, pieceKey, placeKey, storedPieceKeys } from './place-keys.ts';
import { folderRefusal } from './skip-reason.ts';
import type { IndexDeps } from './vector-index.ts';
import { type Skip, walkFolder } from './walk-folder.ts';

const maxListedSkips = 60;
const inSearchAlready = 'memory and the catalog are in the search already';
const maxFileBytes = 4 * mebibyte;
const notReadable = { skip: 'not readable' };

export interface AddOptions {
  budgetMs?: number;
  /** For a call that has not passed the security gate: only what this agent may read without asking is added. */
  reader?: AgentInTurn;
}

export interface AddResult {
  embedded: number;
  reembedded: number;
  unchanged: number;
  skipped: Skip[];
  /** Files that the budget did not reach. */
  remaining?: number;
  /** Pieces that have no vector yet. */
  waiting?: number;
}

/** A path that cannot be added is listed with its reason; it never fails the call. */
export async function addPaths(deps: IndexDeps, paths: readonly string[], options: AddOptions): Promise<AddResult> {
  const { services, meaning } = deps;
  const { budgetMs = 45 * secondMs, reader } = options;
  const deadline = services.clock.now() + budgetMs;
  const msLeft = () => deadline - services.clock.now();
  const result: AddResult = { embedded: 0, reembedded: 0, unchanged: 0, skipped: [] };

  const files = new Set<string>();
  for (const path of paths) {
    const found = await filesAt(deps, path, msLeft() / 3, reader);
    for (const file of found.files) files.add(file);
    result.skipped.push(...found.skipped);
  }

  const docs: MeaningDoc[] = [];
  let remaining = files.size;
  for (const path of files) {
    if (msLeft() < 0) break;
    remaining--;
    const added = await addFile(deps, path);
    if ('skip' in added) {
      result.skipped.push({ path, reason: added.skip });
    } else {
      result[added.outcome]++;
      docs.push(...added.docs);
    }
  }
  if (remaining > 0) {
    result.remaining = remaining;
    result.skipped.push({ path: `${remaining} more files`, reason: 'budget used – call vector.embed again' });
  }
  result.skipped.splice(maxListedSkips);

  if (meaning.need(docs) > 0) await meaning.settled(Math.max(0, msLeft()));
  const waiting = docs.filter(({ key }) => meaning.waiting(key)).length;
  return waiting > 0 ? { ...result, waiting } : result;
}

async function filesAt({ services, store }: IndexDeps, given: string, walkMs: number, reader?: AgentInTurn) {
  const place = absolutePlace(given);
  // Pieces are kept under real paths, so that a link cannot carry them into a folder that is open to more agents.
  const path = place && resolveRealPath(place);
  const skip = (reason: string) => ({ files: [], skipped: [{ path: path ?? given, reason }] });
  if (!path)
    return skip(/^(?:memory|catalog)(?:[\\/]|$)/.test(given.trim()) ? inSearchAlready : 'give an absolute path');
  if (!readsUnasked(services, reader, path)) return skip('not open to me without asking');
  const refusal = ownFolderRefusal(services);
  const refused = refusal(path);
  if (refused) return skip(refused);

  const facts = await lookAt(path);
  if (facts === 'unreachable') return skip('not reachable right now');
  if (facts === 'gone') {
    store.removeUnder(placeKey(path));
    return skip('not found');
  }
  if (facts.isFile()) return { files: [path], skipped: [] };
  const reason = facts.isDirectory() ? folderRefusal(path) : 'neither a file nor a folder';
  if (reason) return skip(reason);
  const until = services.clock.now() + walkMs;
  return walkFolder(path, { refusal, isLate: () => services.clock.now() > until });
}

/** A second copy of a note would outlive its forgetting, and the logins of accounts must go to no model. */
function ownFolderRefusal({ paths }: Services): (path: string) => string | undefined {
  const memory = resolveRealPath(join(paths.data, 'memory'));
  const logins = accountsDirs(paths).map((folder) => resolveRealPath(folder));
  return (path) => {
    if (realPathWithin(memory, path)) return inSearchAlready;
    return logins.some((folder) => realPathWithin(folder, path)) ? 'secrets' : undefined;
  };
}

type Added = { outcome: 'embedded' | 'reembedded' | 'unchanged'; docs: MeaningDoc[] } | { skip: string };

/** Stores a file's text in pieces, unless it is stored as of its last change. */
async function addFile({ services, store, redact }: IndexDeps, path: string): Promise<Added> {
  const facts = await stat(path).catch(() => undefined);
  if (!facts?.isFile()) return notReadable;
  const [fileKey, version] = [placeKey(path), fileVersion(facts)];
  if (store.get(pieceKey(fileKey, 0))?.version === version)
    return { outcome: 'unchanged', docs: storedPieceKeys(store, path).map((key) => ({ key, version })) };

  const isPdf = /\.pdf$/i.test(path);
  const read = await (isPdf ? readPdf(services, path, facts.size) : readText(path, facts.size));
  if (read === notReadable) return notReadable;
  const before = storedPieceKeys(store, path);
  if (typeof read !== 'string') {
    store.remove(before);
    return read;
  }
  // Masked before it is cut, so that no cut runs through a secret. A mask over several lines shifts their numbers.
  const masked = redact(read);
  const hasLines = !isPdf && (masked === read || masked.split('\n').length === read.split('\n').length);
  const pieces = chunkText(masked).map(
    ({ text, from, to }, chunk): Piece => ({
      key: pieceKey(fileKey, chunk),
      path,
      version,
      text,
      lines: hasLines ? [from, to] : undefined,
    }),
  );
  store.together(() => {
    store.remove(before);
    store.put(pieces);
  });
  if (pieces.length === 0) return { skip: 'empty' };
  return { outcome: before.length > 0 ? 'reembedded' : 'embedded', docs: pieces.map(({ key }) => ({ key, version })) };
}

/** Where the reading breaks off, nothing is stored: the file would count as read, and its later pages never be found. */
async function readPdf({ paths }: Services, path: string, size: number): Promise<string | { skip: string }> {
  if (size > maxPdfBytes) return { skip: 'too large' };
  const bytes = await readStart(path, size).catch(() => undefined);
  let text = '';
  for (let page: number | undefined = 1; bytes && page; ) {
    const part: DocumentPart | undefined = await documentPart(paths, bytes, 'application/pdf', page).catch(
      () => undefined,
    );
    if (!part && text) return notReadable;
    if (!part) break;
    text += `${part.text}\n`;
    page = part.next;
    if (text.length > maxFileBytes) return { skip: 'too large' };
  }
  return text.trim() ? text : { skip: 'no readable text' };
}

async function readText(path: string, size: number): Promise<string | { skip: string }> {
  if (size > maxFileBytes) return { skip: `too large (${Math.round(size / mebibyte)} MB)` };
  const bytes = await readStart(path, size).catch(() => undefined);
  return bytes ? (decodeText(bytes) ?? { skip: 'binary' }) : notReadable;
}
