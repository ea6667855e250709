import { readdir } from 'node:fs/promises';
import { basename, dirname, relative, sep } from 'node:path';
import type { PathEntry } from '../../../common/records/path.ts';
import { foldText } from '../../../common/text/fold-text.ts';
import { netHostOf } from '../opening/net-hosts.ts';
import { isFolder, pathEntry } from './path-entry.ts';

const limits = { folderReads: 8, entriesPerFolder: 2000, similarity: 0.5, results: 5 };

interface Match extends PathEntry {
  score: number;
}

/** What a missing path may have meant: the best matches, level by level, and last the nearest folder that exists. */
export async function nearPaths(path: string): Promise<PathEntry[]> {
  const start = netHostOf(path) ? undefined : await nearestFolderAbove(path);
  if (!start) return [];
  const nearest = { name: basename(start) || start, path: start, folder: true };
  const names = relative(start, path).split(sep);

  let best: Match[] | undefined;
  let readsLeft = limits.folderReads;
  for (const [level, name] of names.entries()) {
    const folders: Match[] = (best ?? [{ ...nearest, score: 1 }]).slice(0, readsLeft);
    readsLeft -= folders.length;
    const found = (await Promise.all(folders.map((folder) => matchesIn(folder, name)))).flat();
    const matches = found.filter(({ folder }) => folder || level === names.length - 1);
    if (matches.length === 0) break;
    best = matches.sort((a, b) => b.score - a.score || a.name.localeCompare(b.name)).slice(0, limits.results);
  }
  return [...(best ?? []).slice(0, limits.results - 1).map(({ score: _, ...entry }) => entry), nearest];
}

async function nearestFolderAbove(path: string): Promise<string | undefined> {
  const parent = dirname(path);
  if (parent === path) return undefined;
  return (await isFolder(parent)) ? parent : nearestFolderAbove(parent);
}

async function matchesIn(folder: Match, name: string): Promise<Match[]> {
  const entries = await readdir(folder.path, { withFileTypes: true }).catch(() => []);
  const matches: Match[] = [];
  for (const entry of entries.slice(0, limits.entriesPerFolder)) {
    const similarity = nameSimilarity(name, entry.name);
    if (similarity < limits.similarity) continue;
    matches.push({ ...(await pathEntry(folder.path, entry)), score: folder.score * similarity });
  }
  return matches;
}

/** From 0 to 1, without regard to case, accents and what parts the words of a file name. */
function nameSimilarity(a: string, b: string): number {
  const [short = '', long = ''] = [a, b]
    .map((name) => foldText(name).replace(/[\s._-]/g, ''))
    .sort((x, y) => x.length - y.length);
  if (!short) return 0;
  if (short === long) return 1;
  if (short.length >= 3 && short.length * 2 >= long.length) {
    if (long.startsWith(short)) return 0.9;
    if (long.includes(short)) return 0.8;
  }
  if (short.length < 2) return 0;

  const unmatched = pairsOf(long);
  for (const pair of pairsOf(short)) {
    if (unmatched.includes(pair)) unmatched.splice(unmatched.indexOf(pair), 1);
  }
  return (2 * (long.length - 1 - unmatched.length)) / (short.length + long.length - 2);
}

function pairsOf(name: string): string[] {
  return Array.from({ length: name.length - 1 }, (_, at) => name.slice(at, at + 2));
}
