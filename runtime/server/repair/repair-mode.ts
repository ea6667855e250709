import { existsSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import { errorText, OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import {
  isDataWell,
  isDiskProblem,
  isKeyringProblem,
  type ReleaseList,
  type RepairProblem,
  type RepairState,
} from '../../../common/records/repair-state.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { listPreUpgradeCopies, preUpgradeCopyPath } from '../../../machine/companies/data-copies.ts';
import { diskProblemNow } from '../../../machine/files/disk-problem.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import type { Log } from '../../../machine/log/log.ts';
import { checkBackup } from '../../backup/check-backup.ts';
import { companyBackups } from '../../backup/company-backups.ts';
import { forgetLostIdentity } from '../../backup/restore/lost-identity.ts';
import { failedRestore, stageRestore } from '../../backup/restore/restore-marker.ts';
import type { Outside } from '../../outside/outside.ts';
import { openDataFile } from '../../storage/data-file/open-data-file.ts';
import { isTooOld, legacyFolderName } from '../../storage/data-file/refusals.ts';
import { currentSchema } from '../../storage/data-file/schema-version.ts';
import { databaseFile, makeDataPaths } from '../../storage/data-paths.ts';
import { remakeWorkspace, takeWorkspace } from '../../storage/workspace/choose-workspace.ts';
import { markSharedChanges } from '../../sync/records/mark-shared-changes.ts';
import type { BootState } from '../boot/boot-state.ts';
import { exportDataZip } from './export-data-zip.ts';
import { pruneRepairCopies, putCopyBack } from './put-copy-back.ts';
import { Releases, releaseAssetName, thisMachine } from './releases.ts';
import { writeDiagnostics } from './write-diagnostics.ts';

const perHour = 2;

/** The last version that can still open such old data. */
const lastForOldData = '0.3.14';

export interface RepairOptions {
  dataDir: string;
  host: HostAdapter;
  outside: Outside;
  journal: BootState;
  log: Log;
  clock?: Clock;
  /** Absent when the runtime started normally: then only the state and the diagnostics are to be had. */
  problem?: RepairProblem;
  autoRetryMs?: number;
  mask?(text: string): string;
}

const noBrowser = 'Could not open GitHub in your browser.';

/** What the person can do about a company that does not start. */
export class RepairMode {
  readonly #clock: Clock;
  readonly #releases: Releases;
  #autoRetry?: unknown;
  #busy = false;
  /** The app ends and opens again, so nothing more may begin. */
  #relaunching = false;

  constructor(private readonly options: RepairOptions) {
    const { clock = systemClock, outside, host, problem, autoRetryMs = 2 * minuteMs } = options;
    this.#clock = clock;
    this.#releases = new Releases(outside, releaseAssetName(thisMachine(host.app.executable)));
    const mayPass = problem !== undefined && (problem.code === 'crash_loop' || isDiskProblem(problem));
    if (mayPass && autoRetryMs > 0) this.#retryIn(autoRetryMs);
  }

  stop(): void {
    unrefTimers.clear(this.#autoRetry);
  }

  state(): RepairState {
    const { dataDir, host, problem } = this.options;
    const common = {
      backups: listPreUpgradeCopies(dataDir),
      companyBackups: companyBackups(dataDir),
      appSchema: currentSchema,
    };
    if (!problem) return { active: false, ...common };
    const legacyFolder = legacyDataFolder(dataDir, problem);
    return {
      active: true,
      problem: {
        ...problem,
        legacyFolder: legacyFolder ? true : undefined,
        versionsThatCanRead: versionsThatCanRead(problem, legacyFolder !== undefined),
      },
      legacyDataFolder: legacyFolder,
      dataFolder: dataDir,
      // Where the disk alone keeps the data shut, an empty company would only hide it.
      canStartFresh: host.repairFresh !== undefined && !(isDiskProblem(problem) && isDataWell(problem)),
      canExportData: host.repairDownloads !== undefined,
      platformAsset: this.#releases.assetName !== undefined,
      triesAgain:
        (this.#autoRetry !== undefined && recentRetries(dataDir, this.#clock.now()).length < perHour) || undefined,
      failedRestore: failedRestore(dataDir),
      ...common,
    };
  }

  #retryIn(ms: number): void {
    this.#autoRetry = unrefTimers.set(() => {
      // The page stays as the person has it until there is something to try.
      if (diskProblemNow(databaseFile({ data: this.options.dataDir }))) this.#retryIn(ms);
      else void this.autoRetry();
    }, ms);
  }

  /** Starts the company again, as a crash or the disk may have had a passing trouble. */
  async autoRetry(): Promise<void> {
    const { dataDir, log } = this.options;
    if (this.#busy || this.#relaunching) return;
    if (!takeAutoRetry(dataDir, this.#clock.now())) {
      return log.warn('repair: no further retry (two automatic ones in the last hour)');
    }
    log.info('repair: automatic retry');
    await this.retry().catch((error) => log.warn('repair: automatic retry failed', { error: errorText(error) }));
  }

  retry(): Promise<void> {
    const { host, journal, log } = this.options;
    return this.#once(async (problem) => {
      if (isKeyringProblem(problem)) {
        if (!host.repairRelaunch) throwUnavailable('Opening Tamsel again is not available here.');
        log.info('repair: retry requested (app relaunch)');
        await host.repairRelaunch();
        this.#relaunching = true;
        return;
      }
      journal.clearRepair();
      log.info('repair: retry requested');
      await this.#restart();
    });
  }

  /** Puts a copy from before an update back, and gives the folder that keeps what it replaced. */
  restore(id: string | null): Promise<string> {
    const { dataDir, journal, log } = this.options;
    return this.#once(async (problem) => {
      refuseWhileWell(problem);
      const copy = this.#copyThatOpensHere(id);
      const kept = await putCopyBack(dataDir, { ...copy, now: this.#clock.now(), log });
      journal.clearRepair();
      log.info('repair: copy restored', { id, kept, pruned: pruneRepairCopies(dataDir, kept) });
      await this.#restart();
      return kept;
    });
  }

  /** The next start puts the backup in place, and keeps what it replaces. */
  restoreBackup(path: string): Promise<void> {
    const { dataDir, host, journal, log } = this.options;
    return this.#once(async (problem) => {
      refuseWhileWell(problem);
      const backup = companyBackups(dataDir).find((each) => each.path === path);
      if (!backup) throw new OstrelError('not_found', 'This backup is no longer there.', { details: { path } });
      await checkBackup(makeDataPaths({ data: dataDir, resources: host.app.resourcesDir }), path);
      stageRestore(dataDir, path, this.#clock.now());
      journal.clearRepair();
      log.info('repair: backup restored', { path });
      await this.#restart();
    });
  }

  chooseWorkspace(folder: string | null): Promise<void> {
    const { dataDir, outside, log } = this.options;
    return this.#once(async ({ code }) => {
      if (code !== 'workspace_missing') refuse('The agents’ folder is not missing.');
      const isFolder = (path: string) => isAbsolute(path) && statSync(path, { throwIfNoEntry: false })?.isDirectory();
      if (folder !== null && !isFolder(folder)) throwBadRequest('Choose a folder on this PC.');
      if (folder !== null) takeWorkspace(dataDir, folder, outside.home);
      else if (!remakeWorkspace(dataDir, outside.home))
        refuse('Its disk is not connected. Connect it or choose a folder.');
      log.info('repair: agents’ folder chosen', { folder });
      await this.#restart();
    });
  }

  async releases(page: number, signal: AbortSignal): Promise<ReleaseList> {
    this.#assertActive();
    return this.#releases.listReleases(page, signal);
  }

  /** Opens a version's file, or its page, in the person's browser. `direct` says that it was the file. */
  async download(version: string | null, asset: boolean): Promise<{ direct: boolean }> {
    this.#assertActive();
    const { host } = this.options;
    const wanted = this.#releases.releaseAddress(version, asset);
    const page = this.#releases.releaseAddress(version, false);
    const opens = (address: string) =>
      host.openExternal(address).then(
        () => true,
        () => false,
      );
    if (await opens(wanted)) return { direct: wanted !== page };
    if (wanted !== page && (await opens(page))) return { direct: false };
    return throwUnavailable(noBrowser);
  }

  /** What the lost key sealed stays shut, and the next start says what that is. */
  openWithNewKey(): Promise<void> {
    const { dataDir, host, journal, log } = this.options;
    return this.#once(async ({ keyLost }) => {
      if (!keyLost) refuse('The key of this PC is not lost.');
      await host.encrypt('open').then((sealed) => host.decrypt(sealed));
      const file = databaseFile({ data: dataDir });
      const now = () => this.#clock.now();
      const db = openDataFile({
        file,
        dataDir,
        version: host.app.version,
        now,
        log,
        markChanges: markSharedChanges,
      });
      try {
        forgetLostIdentity(db);
      } finally {
        db.close();
      }
      journal.clearRepair();
      log.info('repair: opening with a new key');
      await this.#restart();
    });
  }

  /** The folder is the person's word for what is set aside. */
  startFresh(folder: string): Promise<void> {
    const { dataDir, host } = this.options;
    return this.#once(async ({ dataSchema }) => {
      if (folder !== dataDir) throwBadRequest('Confirm this company’s data folder first.');
      if (!host.repairFresh) throwUnavailable('Starting fresh here needs the desktop app.');
      await host.repairFresh(dataSchema);
      this.#relaunching = true;
    });
  }

  exportData(signal: AbortSignal): ReturnType<typeof exportDataZip> {
    const { dataDir, host, log } = this.options;
    return this.#once(async (problem) => {
      if (!host.repairDownloads) throwUnavailable('Exporting here needs the desktop app.');
      try {
        const source = legacyDataFolder(dataDir, problem) ?? dataDir;
        return await exportDataZip(source, await host.repairDownloads(), this.#clock.now(), signal);
      } catch (cause) {
        log.warn('repair: company export failed', { error: errorText(cause) });
        const message = 'Could not save your data. Check that Downloads is available and has enough free space.';
        throw new OstrelError('conflict', message, { cause });
      }
    });
  }

  async diagnostics(): Promise<{ path: string; bytes: number }> {
    const { dataDir, host, log, mask } = this.options;
    const { version, sandboxOff } = host.app;
    const facts = { dataDir, version, state: this.state(), now: this.#clock.now(), mask };
    const written = writeDiagnostics({ ...facts, sandboxOff: sandboxOff !== undefined });
    await host
      .openPath(written.path, true)
      .catch((error) => log.warn('diagnostics not shown', { error: errorText(error) }));
    return written;
  }

  #copyThatOpensHere(id: string | null): { path: string; createdAt: number } {
    const { dataDir } = this.options;
    const path = id === null ? undefined : preUpgradeCopyPath(dataDir, id);
    if (!path) throw new OstrelError('not_found', 'This copy is no longer there.', { details: { id } });
    const { schema = 0, createdAt = 0 } = listPreUpgradeCopies(dataDir).find((copy) => copy.id === id) ?? {};
    if (schema <= currentSchema) return { path, createdAt };
    return refuse(
      'This copy is from a newer version of Tamsel and cannot be opened here. Install that version to use it.',
      { id, schema, appSchema: currentSchema },
    );
  }

  async #restart(): Promise<void> {
    const { host } = this.options;
    if (!host.restart) throwUnavailable('Restart Tamsel to continue.');
    await host.restart();
  }

  #assertActive(): RepairProblem {
    return this.options.problem ?? refuse('This works only on the repair screen.');
  }

  async #once<Result>(work: (problem: RepairProblem) => Promise<Result>): Promise<Result> {
    const problem = this.#assertActive();
    if (this.#busy || this.#relaunching) refuse('Already working on it.');
    this.#busy = true;
    try {
      return await work(problem);
    } finally {
      this.#busy = false;
    }
  }
}

/** Whether the runtime may start again by itself; if so, that is noted. */
function takeAutoRetry(dataDir: string, now: number): boolean {
  const recent = recentRetries(dataDir, now);
  if (recent.length >= perHour) return false;
  attempt(() => writeFileSync(retriesFile(dataDir), `${JSON.stringify([...recent, now])}\n`, { mode: 0o600 }));
  return true;
}

function recentRetries(dataDir: string, now: number): number[] {
  const noted = readJsonFile(retriesFile(dataDir));
  return (Array.isArray(noted) ? noted : []).filter((at) => typeof at === 'number' && at > now - hourMs);
}

const retriesFile = (dataDir: string) => join(dataDir, 'boot-auto-retry.json');

/** The folder of the app's former name, when the company's data is still there. */
function legacyDataFolder(dataDir: string, problem: RepairProblem): string | undefined {
  if (problem.code !== 'migration_failed' || !problem.legacyFolder) return undefined;
  if (basename(dataDir) !== 'Tamsel' || existsSync(databaseFile({ data: dataDir }))) return undefined;
  const folder = join(dirname(dataDir), legacyFolderName);
  return existsSync(databaseFile({ data: folder })) ? folder : undefined;
}

/** The versions that have to be installed first to read data which this one cannot. */
function versionsThatCanRead({ code, dataSchema = 0 }: RepairProblem, isLegacy: boolean): string[] {
  return code === 'migration_failed' && (isLegacy || isTooOld(dataSchema)) ? [lastForOldData] : [];
}

/** What came since the copy would be lost, for nothing. */
function refuseWhileWell(problem: RepairProblem): void {
  if (isKeyringProblem(problem)) refuse('Set up the system keyring before restoring data.');
  if (problem.code === 'device_key_unavailable') refuse('Restoring a copy does not recover the device identity key.');
  if (isDataWell(problem)) refuse('The data is not damaged. It opens again once the disk lets it.');
}

function refuse(message: string, details?: Record<string, unknown>): never {
  throw new OstrelError('conflict', message, { details });
}
