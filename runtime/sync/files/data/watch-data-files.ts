import { join } from 'node:path';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { type FolderWatch, watchFolder } from '../../../storage/watcher/watch-folder.ts';
import { isSharedPath, skillTops } from './data-path.ts';

/** Says which shared files may have changed. */
export function watchDataFiles(
  services: Pick<Services, 'log' | 'paths' | 'bus' | 'rootWatcher'>,
  changed: (paths: string[]) => void,
): () => void {
  const { rootWatcher, bus, paths, log } = services;
  const hear = (path: string) => isSharedPath(path) && changed([path]);
  let skills: FolderWatch | undefined;
  const watchSkills = () => {
    if (skills) return;
    const listener = {
      notice: (path = '') => hear(['skills', ...path.split(/[\\/]/).filter(Boolean)].join('/')),
      error() {
        skills?.close();
        skills = undefined;
      },
    };
    skills = guarded(undefined, '', () => watchFolder(join(paths.workspace, 'skills'), true, listener));
  };
  watchSkills();
  // Whoever puts the first skill there by hand makes that folder, too.
  const workspace = guarded(undefined, '', () =>
    watchFolder(paths.workspace, false, {
      notice(path) {
        if (skills || (path !== undefined && path !== 'skills')) return;
        watchSkills();
        if (skills) changed(['skills']);
      },
      error() {},
    }),
  );
  const stops = [
    rootWatcher.tap((entry, parts = []) => {
      const path = [entry, ...parts].join('/');
      if (entry === 'connectors' && parts.length === 0) changed(['connectors/mcp.json', 'connectors/mail.json']);
      else hear(path);
    }),
    bus.on('skills.changed', () => {
      watchSkills();
      changed([...skillTops]);
    }),
    bus.on('modes.changed', () => changed(['modes'])),
    () => skills?.close(),
    () => workspace?.close(),
  ];
  log.debug('shared files watched');
  return () => {
    for (const stop of stops) stop();
  };
}
