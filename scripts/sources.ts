import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../common/attempt.ts';
import { distDir, projectDir } from './folders.ts';

/** In a build: which sources it was made of. */
export const sourcesFile = 'sources.txt';
/** What lies beside the sources and comes into no build. */
const notBuilt = /^(\.|dist|node_modules$|packages$|tests$|bench$|docs$|lint$|README|Tamsel Companies$)/;

/** Changes with any source, installed package or Node.js. */
export function sourcesNow(): string {
  const hash = createHash('sha256').update(process.version);
  const note = (path: string) => {
    const { size, mtimeMs } = statSync(path);
    hash.update(`${path}\n${size} ${mtimeMs}\n`);
  };
  for (const name of readdirSync(projectDir).sort()) {
    if (notBuilt.test(name)) continue;
    const path = join(projectDir, name);
    if (!statSync(path).isDirectory()) note(path);
    else for (const file of filesIn(path)) note(file);
  }
  attempt(() => note(join(projectDir, 'node_modules', '.package-lock.json')));
  return hash.digest('hex');
}

export function isBuilt(): boolean {
  return attempt(() => readFileSync(join(distDir, sourcesFile), 'utf8')) === sourcesNow();
}

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();
}
