import { joinPcPath } from '../files/join-pc-path.ts';

const folder = 'memory';

/** `root` is the PC's data folder. */
export function notePathIn(root: string, id: string): string {
  return joinPcPath(root, `${folder}/${id.replaceAll(':', '/')}`);
}

/** The id of the note that a file is. What begins with "_" or "." is none, nor is anything below it. */
export function noteIdOf(root: string, path: string): string | undefined {
  const start = joinPcPath(root, `${folder}/`);
  const parts = path.startsWith(start) ? path.slice(start.length).split(/[\\/]/) : [];
  const isNote = /\.md$/i.test(path) && parts.length > 0 && parts.every((part) => !/^[._]/.test(part));
  return isNote ? parts.join(':') : undefined;
}
