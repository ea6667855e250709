import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join, relative } from 'node:path';
import { attempt } from '../common/attempt.ts';
import { distDir, projectDir } from './folders.ts';

/** In a build: which sources it was made of, and what it holds. */
export const buildMark = 'sources.txt';
/** What lies beside the sources and comes into no build. */
const notBuilt = /^(\.|dist|node_modules$|packages$|tests$|bench$|docs$|lint$|README|Tamsel Companies$)/;

/** Changes with any source, installed package or Node.js. */
export function sourcesNow(project = projectDir): string {
  const hash = createHash('sha256').update(`${process.version} ${project}\n`);
  const places = readdirSync(project).filter((name) => !notBuilt.test(name));
  for (const place of [...places, join('node_modules', '.package-lock.json')].sort()) {
    for (const file of filesIn(join(project, place))) {
      if (/\.test\.tsx?$/.test(file)) continue;
      // An editor's file may be gone by now.
      const { size, mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {};
      hash.update(`${file}\n${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}

/** For the build in `folder`, which is whole. */
export function markOfBuild(folder: string, sources: string): string {
  return [sources, ...filesIn(folder).map((file) => `${statSync(file).size} ${relative(folder, file)}`)].join('\n');
}

/** Whether the build there is what a new one would be, with all its files. */
export function isBuilt(folder = distDir, project = projectDir): boolean {
  const [sources, ...files] = attempt(() => readFileSync(join(folder, buildMark), 'utf8').split('\n')) ?? [];
  const isThere = (line: string) => {
    const [size = '', ...name] = line.split(' ');
    return statSync(join(folder, name.join(' ')), { throwIfNoEntry: false })?.size === Number(size);
  };
  return sources === sourcesNow(project) && files.every(isThere);
}

/** In name order; of a file, itself. */
function filesIn(place: string): string[] {
  if (!statSync(place, { throwIfNoEntry: false })?.isDirectory()) return [place];
  const entries = readdirSync(place, { recursive: true, withFileTypes: true });
  return entries.flatMap((entry) => (entry.isFile() ? join(entry.parentPath, entry.name) : [])).sort();
}
