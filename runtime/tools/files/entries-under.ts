import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { accountsDirs } from '../../storage/data-paths.ts';
import { browserProfileDirs } from '../places/browser-profiles.ts';
import type { ToolContext } from '../tool-context.ts';

const skippedFolder = /^(\.|node_modules$|AppData$|__pycache__$)/;

/**
 * Nearer entries first. Links are left out, so nothing outside the roots is reached; nor are logins and browser profiles.
 * `unread` hears of each folder that could not be looked into.
 */
export async function* entriesUnder(roots: string[], { services, signal }: ToolContext, unread = () => {}) {
  const { home, env } = services.outside;
  const own = join(services.paths.data, 'Partitions');
  const profiles = [own, ...browserProfileDirs(process.platform, home, env).map(({ dir }) => dir)];
  const passedOver = new Set([...profiles, ...accountsDirs(services.paths)].map((dir) => resolveRealPath(dir)));
  for (const root of roots) {
    if ((await stat(root).catch(() => undefined))?.isFile())
      yield { root: join(root, '..'), path: root, isFile: true, isHidden: false };
    const folders = [root];
    for (const folder of folders) {
      const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
        if (!isMissingFile(error)) unread();
        return [];
      });
      for (const entry of entries) {
        signal.throwIfAborted();
        const path = join(folder, entry.name);
        if (entry.isDirectory() && !skippedFolder.test(entry.name) && !passedOver.has(path)) folders.push(path);
        if (entry.isDirectory() || entry.isFile())
          yield { root, path, isFile: entry.isFile(), isHidden: entry.name.startsWith('.') };
      }
    }
    passedOver.add(root);
  }
}
