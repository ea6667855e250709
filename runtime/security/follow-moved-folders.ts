import type { Services } from '../services.ts';
import { movedPath } from '../storage/workspace/former-places.ts';

/** The home folder may have another name since the last start: the folders that the person chose in it stay chosen. */
export function followMovedFolders({
  settings,
  paths,
  outside,
}: Pick<Services, 'settings' | 'paths' | 'outside'>): void {
  const { security = {} } = settings.get();
  for (const list of ['readFolders', 'writeFolders'] as const) {
    const chosen = security[list] ?? [];
    const here = chosen.map((folder) => movedPath(folder, { ...paths, home: outside.home }));
    if (here.some((folder, at) => folder !== chosen[at])) settings.update({ security: { [list]: here } });
  }
}
