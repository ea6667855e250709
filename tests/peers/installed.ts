import { fileURLToPath } from 'node:url';

/** A file of the peers' own install. A program is always started by this path, never by a name found on the machine. */
export function installed(path: string): string {
  return fileURLToPath(new URL(`./node_modules/${path}`, import.meta.url));
}
