import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';

/** The person's own, which Linux calls by a word of their language. */
export function downloadsFolder(home: string): string {
  const named = attempt(() => readFileSync(join(home, '.config', 'user-dirs.dirs'), 'utf8')) ?? '';
  const [, below] = /^XDG_DOWNLOAD_DIR="\$HOME\/([^"]+)"/m.exec(named) ?? [];
  return join(home, below ?? 'Downloads');
}
