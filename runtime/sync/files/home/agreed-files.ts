import { join } from 'node:path';
import { asObject, isPlainObject } from '../../../../common/json.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readJsonFile } from '../../../../machine/files/read-json-file.ts';

/** The contents on which PCs had agreed before they mirrored a project folder: by path, their SHA-256. Seldom there. */
export function agreedFiles(
  data: string,
  key: string,
  identity: string,
): (path: string) => ReadonlySet<string> | undefined {
  const file = join(data, 'share', `project-${sha256Hex(key).slice(0, 24)}.json`);
  const { id, agreed } = asObject(readJsonFile(file));
  const byPath = new Map<string, Set<string>>();
  // It knows the folder by its place on the disk alone.
  if (typeof id !== 'string' || !identity.startsWith(`${id}:`) || !isPlainObject(agreed)) return () => undefined;
  for (const [path, sha] of Object.values(agreed).flatMap((each) => Object.entries(asObject(each)))) {
    if (typeof sha === 'string' && sha) byPath.set(path, (byPath.get(path) ?? new Set()).add(sha));
  }
  return (path) => byPath.get(path);
}
