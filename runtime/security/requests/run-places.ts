import { lstatSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { absolutePath, realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';

/** What a command may depend on: the yes to it ends once an agent has changed that. */
export interface RunPlace {
  /** Where it runs. */
  folder: string;
  /** The files that it names, each with the state in which it was. */
  files: string[];
}

/** More than a person reads through. */
const mostNamed = 500;
const longestPath = 4096;

export function runPlace(command: string, cwd: string): RunPlace {
  const words = command.split(/[\s'"`;|&<>()=,]+/).filter((word) => word && word.length <= longestPath);
  const paths = words
    .slice(0, mostNamed)
    .flatMap((word) => attempt(() => resolveRealPath(absolutePath(word, cwd))) ?? []);
  const files = [...new Set(paths.map(stateOfPath))].filter((state) => state.includes('\n'));
  return { folder: resolveRealPath(cwd), files };
}

/** Whoever changed them. */
export function namesSameFiles({ files }: RunPlace): boolean {
  return files.every((state) => stateOfPath(state.replace(/\n.*/, '')) === state);
}

/** `path` is real. In the folder `shared` lies the work of all, so of its folders only the files count that are named. */
export function dependsOn({ folder, files }: RunPlace, path: string, shared?: string): boolean {
  const isInside = folder === shared ? dirname(path) === folder : realPathWithin(folder, path);
  return isInside || files.some((state) => state.startsWith(`${path}\n`));
}

/** Of folders only the place counts: whatever is in them changes all the time. */
export function stateOfPath(path: string): string {
  const stats = attempt(() => lstatSync(path, { throwIfNoEntry: false }));
  return stats?.isFile() ? `${path}\n${[stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join(' ')}` : path;
}
