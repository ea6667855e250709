import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';
import { readShellAddress } from '../../common/desktop/shell-addresses.ts';
import type { Serve } from '../platform/shell.ts';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webmanifest': 'application/manifest+json',
};

/** The page's own files. */
export function servePageFiles(folder: string): Serve {
  return async ({ url }) => {
    const { scheme, path = '/' } = readShellAddress(url) ?? {};
    const type = types[extname(path)];
    if (scheme !== 'app' || !type) return { status: 404 };
    // An address is already free of "..", but an escaped slash is not one yet.
    const file = join(folder, normalize(`/${decodeURIComponent(path)}`));
    const body = await readFile(file).catch(() => undefined);
    return body ? { status: 200, headers: { 'content-type': type }, body } : { status: 404 };
  };
}
