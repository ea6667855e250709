import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import { systemErrorCode } from '../../../../common/errors.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { pathKey } from '../../../../machine/files/path-keys.ts';
import { pathsOf } from '../../../../machine/files/platform.ts';
import type { VectorStore } from '../vector-store.ts';

/** The absolute form of a place; nothing for a text that is no absolute path. */
export function absolutePlace(place: string, platform = process.platform): string | undefined {
  const { isAbsolute, resolve } = pathsOf(platform);
  return isAbsolute(place.trim()) ? resolve(place.trim()) : undefined;
}

/** What the keys of all pieces at or under an absolute path begin with. */
export function placeKey(path: string, platform = process.platform): string {
  return pathKey(withoutEnd(path.replaceAll('\\', '/'), /\//), platform);
}

export function pieceKey(fileKey: string, chunk: number): string {
  return `${fileKey}#${chunk}`;
}

export function pieceNumber(key: string): number {
  return Number(/#(\d+)$/.exec(key)?.[1] ?? 0);
}

export function isFilePiece(key: string): boolean {
  return !key.startsWith('memory/') && !key.startsWith('catalog/');
}

export function storedPieceKeys(store: VectorStore, path: string): string[] {
  const [fileKey, keys]: [string, string[]] = [placeKey(path), []];
  while (store.get(pieceKey(fileKey, keys.length))) keys.push(pieceKey(fileKey, keys.length));
  return keys;
}

export function fileVersion({ mtimeMs }: { mtimeMs: number }): number {
  return Math.trunc(mtimeMs);
}

/** A missing path is gone only when its drive is there: what lies on an unplugged one comes back. */
export async function lookAt(path: string) {
  try {
    return await stat(path);
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '');
    return isMissing && (await stat(parse(path).root).catch(() => undefined)) ? 'gone' : 'unreachable';
  }
}
