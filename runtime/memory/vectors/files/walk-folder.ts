import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { compareText } from '../../../../common/text/compare-text.ts';
import { isBrowserFile, skipReason } from './skip-reason.ts';

const maxFiles = 50_000;
const maxListedSkips = 40;

export interface Skip {
  path: string;
  reason: string;
}

interface WalkRules {
  isLate(): boolean;
  /** A reason of the caller's to stay out of a folder. */
  refusal(folder: string): string | undefined;
}

/** The files worth reading under a folder. Links are passed over, so nothing outside it is reached. */
export async function walkFolder(root: string, rules: WalkRules): Promise<{ files: string[]; skipped: Skip[] }> {
  const files: string[] = [];
  const skipped: Skip[] = [];
  const skip = (path: string, reason: string) => skipped.length < maxListedSkips && skipped.push({ path, reason });
  let binaries = 0;
  let isCut = false;
  const folders = [root];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    isCut = rules.isLate() || files.length >= maxFiles;
    if (isCut) break;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
    if (!entries || entries.some((entry) => entry.isFile() && isBrowserFile(entry.name))) {
      skip(folder, entries ? 'browser profile' : 'not readable');
      continue;
    }
    for (const entry of entries.sort((a, b) => compareText(a.name, b.name))) {
      const [path, isFolder] = [join(folder, entry.name), entry.isDirectory()];
      if (!isFolder && !entry.isFile()) continue;
      const reason = skipReason(entry.name, isFolder) ?? (isFolder ? rules.refusal(path) : undefined);
      if (reason === 'binary') binaries++;
      else if (reason) skip(path, reason);
      else (isFolder ? folders : files).push(path);
    }
  }
  if (binaries > 0) skipped.push({ path: root, reason: `${binaries} binary files` });
  if (isCut || files.length > maxFiles)
    skipped.push({ path: root, reason: 'folder too big to walk at once – name its subfolders' });
  return { files: files.slice(0, maxFiles), skipped };
}
