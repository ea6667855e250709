import { rmSync } from 'node:fs';
import { dropUndefined } from '../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import type { ExportedAgent } from '../../common/methods/portability.ts';
import type { BackupLacks, BackupMade, CompanyBackup } from '../../common/records/company-backup.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import type { FetchStoredFileNeeds } from '../sync/fetch-stored-file.ts';
import { bringMissing } from '../sync/files/stored/bring-here.ts';
import { backupFolderOf } from './backup-manifest.ts';
import { checkBackup } from './check-backup.ts';
import { type AgentExport, exportAgentFile } from './export-agent-file.ts';
import { noteLastBackup } from './last-backup.ts';
import { liesOutside } from './new-backup-folder.ts';
import { isKeptCopy } from './restore/kept-copy.ts';
import { onlyColleaguesFollow, otherPcs } from './restore/other-pcs.ts';
import { removeMarker, stageRestore } from './restore/restore-marker.ts';
import { writeBackup } from './write-backup.ts';

/** Takes data out of the company, and brings it back. One backup runs at a time. */
export class Portability {
  #backingUp?: Promise<unknown>;

  constructor(
    private readonly services: Pick<
      Services,
      'clock' | 'log' | 'paths' | 'pcs' | 'secrets' | 'files' | 'agents' | 'knowledge'
    > &
      FetchStoredFileNeeds,
  ) {}

  exportAgent(agentId: string, along?: AgentExport): Promise<ExportedAgent> {
    return exportAgentFile(this.services, agentId, along);
  }

  /**
   * `leftOut` is the folder with the agents' files, of which a backup holds only the skills. `complete` adds what the caller wants
   * in it, too: without that, there is no backup.
   */
  async backup(dir?: string, complete?: (folder: string) => Promise<void>): Promise<BackupMade> {
    const { paths, log } = this.services;
    const { createdAt, ...made } = await this.#backup({ dir });
    const { path, lacks } = made;
    try {
      await complete?.(path);
    } catch (error) {
      rmSync(path, { recursive: true, force: true });
      throw error;
    }
    guarded(log, 'the last backup is not noted', () =>
      noteLastBackup(paths.data, dir === undefined ? undefined : { path, createdAt, lacks }),
    );
    return { ...made, leftOut: paths.workspace };
  }

  /**
   * The path leads to a backup's folder or to its manifest, or to what an earlier restore has replaced. The next start
   * puts it in place. `whole`: on the person's other PCs, too.
   */
  async restore(path: string, { whole = false } = {}): Promise<{ ok: true; restartRequired: true }> {
    const { paths, clock, log, pcs } = this.services;
    if (whole && !otherPcs(pcs)?.mayPutBack)
      throwBadRequest("Only a PC of the owner's that is linked with another one puts the whole company back.");
    const given = backupFolderOf(path);
    const folder = isKeptCopy(paths.data, given) ? (await this.#backup({ kept: given })).path : given;
    if (!liesOutside(paths, folder)) throwBadRequest('Choose a backup outside the data folder.');
    await checkBackup(paths, folder);
    const isWhole = whole || onlyColleaguesFollow(pcs);
    stageRestore(paths.data, folder, clock.now(), { whole: isWhole || undefined });
    log.info('restore staged', { folder, whole: isWhole });
    return { ok: true, restartRequired: true };
  }

  cancelRestore(): void {
    removeMarker(this.services.paths.data);
    this.services.log.info('staged restore given up');
  }

  async #backup({ dir, kept }: { dir?: string; kept?: string }): Promise<CompanyBackup & Pick<BackupMade, 'bytes'>> {
    if (this.#backingUp) throw new OstrelError('conflict', 'A backup is already running.');
    const { paths, clock, log, files } = this.services;
    const write = async () => {
      const lacks = kept ? undefined : await this.#bringMissing();
      return files.keepAll(() => writeBackup({ paths, now: clock.now(), log, kept, lacks }, dir));
    };
    const backup = write();
    this.#backingUp = backup;
    try {
      const { path, bytes, manifest } = await backup;
      return dropUndefined({ path, bytes, createdAt: manifest.createdAt, lacks: manifest.lacks });
    } finally {
      this.#backingUp = undefined;
    }
  }

  async #bringMissing(): Promise<BackupLacks | undefined> {
    const lacks = await bringMissing(this.services);
    return lacks.files > 0 ? lacks : undefined;
  }
}
