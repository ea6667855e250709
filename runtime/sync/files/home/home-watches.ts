import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { type FolderWatch, watchFolder } from '../../../storage/watcher/watch-folder.ts';
import type { HomeFolder } from './home-holder.ts';
import { isProjectPath } from './home-path.ts';

interface Watched {
  root: string;
  agents: Set<string>;
  watch?: FolderWatch;
}

/** One watch for each mirrored folder, however many agents share it. */
export class HomeWatches {
  readonly #folders = new Map<string, Watched>();

  constructor(
    private readonly services: Pick<Services, 'log'>,
    private readonly changed: (agentId: string, path: string) => void,
  ) {}

  /** Without a folder, nothing of the agent is watched. */
  follow(agentId: string, folder?: HomeFolder): void {
    const key = folder && !folder.why ? `${folder.key} ${folder.id}` : undefined;
    for (const [other, { agents, watch }] of this.#folders) {
      if (other === key || !agents.delete(agentId) || agents.size > 0) continue;
      watch?.close();
      this.#folders.delete(other);
    }
    if (!folder || key === undefined) return;
    const watched = this.#folders.get(key) ?? { root: folder.root, agents: new Set() };
    watched.agents.add(agentId);
    watched.watch ??= this.#watch(watched);
    this.#folders.set(key, watched);
  }

  sharing(folder: HomeFolder): string[] {
    const { agents = [] } = this.#folders.get(`${folder.key} ${folder.id}`) ?? {};
    return [...agents].filter((agentId) => agentId !== folder.agentId);
  }

  stop(): void {
    for (const { watch } of this.#folders.values()) watch?.close();
    this.#folders.clear();
  }

  #watch(watched: Watched): FolderWatch | undefined {
    const tell = (path = '') => {
      const rel = path.replaceAll('\\', '/');
      if (rel === '' || isProjectPath(rel)) for (const agentId of watched.agents) this.changed(agentId, rel);
    };
    const listener = {
      notice: tell,
      skips: (path: string) => !isProjectPath(path),
      error: () => {
        watched.watch?.close();
        watched.watch = undefined;
        tell();
      },
    };
    const open = () => watchFolder(watched.root, true, listener);
    return guarded(this.services.log, 'home project not watched', open, { root: watched.root });
  }
}
