import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { liesWithin } from '../../../../machine/files/platform.ts';
import { diskFiles } from '../../../models/programs/program-files.ts';
import type { Outside } from '../../../outside/outside.ts';

/** The file in which Codex keeps a thread. When the known path no longer fits, the days are searched, newest first. */
export async function codexTranscriptPath(
  outside: Pick<Outside, 'env' | 'home'>,
  home: string | undefined,
  threadId: string,
  known?: string,
): Promise<string | undefined> {
  if (!/^[\w-]+$/.test(threadId)) return undefined;
  const root = join(home ?? (outside.env.CODEX_HOME || join(outside.home, '.codex')), 'sessions');
  // After a revert the thread goes on in a file with a second id behind its own.
  const pattern = new RegExp(`^rollout-.*-${threadId}(_[\\w-]+)?\\.jsonl$`);
  const fits = async (path: string) => pattern.test(basename(path)) && (await diskFiles.changedAt(path)) !== undefined;
  if (known && liesWithin(root, known, process.platform) && (await fits(known))) return known;

  const search = async (folder: string, levels: number): Promise<string | undefined> => {
    const names = await readdir(folder).catch(() => []);
    const newestFirst = levels
      ? names.filter((name) => /^\d+$/.test(name)).sort((a, b) => Number(b) - Number(a))
      : names.sort().reverse();
    for (const path of newestFirst.map((name) => join(folder, name))) {
      const found = levels ? await search(path, levels - 1) : (await fits(path)) && path;
      if (found) return found;
    }
    return undefined;
  };
  return search(root, 3);
}
