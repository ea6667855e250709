import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import type { StoredFile } from '../../common/records/stored-file.ts';
import type { Services } from '../services.ts';
import { backupFolderOf } from './backup-manifest.ts';
import { checkBackup } from './check-backup.ts';
import { exportAgentFile } from './export-agent-file.ts';
import { liesOutside } from './new-backup-folder.ts';
import { stageRestore } from './restore/restore-marker.ts';
import { writeBackup } from './write-backup.ts';

/** Takes data out of the company, and brings it back. One backup runs at a time. */
export class Portability {
  #backingUp?: Promise<unknown>;

  constructor(private readonly services: Services) {}

  exportAgent(agentId: string, { includeKnowledge = true } = {}): Promise<StoredFile> {
    return exportAgentFile(this.services, agentId, includeKnowledge);
  }

  async backup(dir?: string): Promise<{ path: string; bytes: number }> {
    if (this.#backingUp) throw new OstrelError('conflict', 'A backup is already running.');
    const { paths, clock, log, files } = this.services;
    const backup = files.keepAll(() => writeBackup({ paths, now: clock.now(), log }, dir));
    this.#backingUp = backup;
    try {
      const { path, bytes } = await backup;
      return { path, bytes };
    } finally {
      this.#backingUp = undefined;
    }
  }

  /** The path leads to a backup's folder or to its manifest. The next start puts the backup in place. */
  async restore(path: string): Promise<{ ok: true; restartRequired: true }> {
    const { paths, clock, log } = this.services;
    const folder = backupFolderOf(path);
    if (!liesOutside(paths, folder)) throwBadRequest('Choose a backup outside the data folder.');
    await checkBackup(paths, folder);
    stageRestore(paths.data, folder, clock.now());
    log.info('restore staged', { folder });
    return { ok: true, restartRequired: true };
  }
}
