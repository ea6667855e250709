import { join, resolve } from 'node:path';
import type { AppToken } from '../../common/app-token.ts';
import type { HostAdapter, PowerEvent } from '../../common/desktop/host-adapter.ts';
import { errorText } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { CallerScope } from '../../common/rpc.ts';
import { noteOpened } from '../../machine/companies/opened-companies.ts';
import { writeRuntimeJson } from '../../machine/companies/runtime-json.ts';
import { guarded, guardedAsync, type Log } from '../../machine/log/log.ts';
import { RuntimeLog } from '../../machine/log/runtime-log.ts';
import { applyStagedRestore, HalfRestored } from '../backup/restore/apply-staged-restore.ts';
import { hasStagedRestore } from '../backup/restore/restore-marker.ts';
import { openSealedKey } from '../devices/sealed-key.ts';
import { scheduleCliUpdates } from '../engines/cli/updates/schedule-cli-updates.ts';
import { updateCodingCli } from '../engines/cli/updates/update-coding-cli.ts';
import { prunePaidMarks } from '../media/hearing/paid-marks.ts';
import { SpeechAutoInstall } from '../media/speech/install/speech-auto-install.ts';
import { ensureDemoAccount } from '../models/accounts/start-accounts.ts';
import { keepFacesMade } from '../org/agents/face-task.ts';
import { installLauncher } from '../ot/launcher.ts';
import { followStandards } from '../prompts/feed/follow-standards.ts';
import { DesktopBadge } from '../server/notifier/desktop-badge.ts';
import { finishReplacement } from '../server/repair/put-copy-back.ts';
import { rescueData } from '../server/repair/rescue-data.ts';
import type { RpcConnection } from '../server/rpc/rpc-connection.ts';
import type { Services } from '../services.ts';
import { beginAnewIfPrepared } from '../storage/data-file/begin-anew.ts';
import { DamagedData, isDamage, isMarkedDamaged, isShort, markDamaged } from '../storage/data-file/damage.ts';
import { isRescuable } from '../storage/data-file/open-data-file.ts';
import { type DataPaths, databaseFile, ensureDataFolders, makeDataPaths } from '../storage/data-paths.ts';
import { chooseWorkspace } from '../storage/workspace/choose-workspace.ts';
import { notePlaces, noteTakenWorkspace } from '../storage/workspace/former-places.ts';
import { startSync } from '../sync/start-sync.ts';
import { beginWork } from './begin-work.ts';
import { buildNetwork, type NetworkParts } from './build-network.ts';
import { buildServices, type RuntimeCore } from './build-services.ts';
import type { CommandLine } from './command-line.ts';
import { openCompany } from './open-company.ts';
import { reconcile } from './reconcile.ts';
import { runShutdownSteps } from './run-shutdown-steps.ts';
import { shutdownSteps } from './shutdown-steps.ts';
import { takeUsedFiles } from './used-files/take-used-files.ts';

export interface StartOptions extends CommandLine {
  host: HostAdapter;
  outside: Services['outside'];
  version: string;
  launchToken: AppToken;
  personToken: AppToken;
}

export interface RuntimeHandle {
  services: Services;
  core: RuntimeCore;
  network: NetworkParts;
  port: number;
  /** Gives the function that detaches the connection. */
  attach(connection: RpcConnection, scope?: CallerScope): () => void;
  /** Runs once; later calls get the same pending stop. */
  shutdown(reason: string): Promise<void>;
}

/**
 * Brings a company up. When the start meets damage in the data file, it begins once more with all that could be saved of
 * it.
 */
export async function startRuntime(options: StartOptions): Promise<RuntimeHandle> {
  const dataDir = resolve(options.dataDir);
  if (isMarkedDamaged(dataDir)) return startOnce(options);
  try {
    return await startOnce(options);
  } catch (error) {
    if (!isDamage(error) || !isRescuable(databaseFile({ data: dataDir }))) throw error;
    markDamaged(dataDir);
    return startOnce(options);
  }
}

/** A start that fails leaves nothing running, and its reason in the log. */
async function startOnce(options: StartOptions): Promise<RuntimeHandle> {
  const startedAt = Date.now();
  const { host, version, outside, workspaceDir } = options;
  const dataDir = resolve(options.dataDir);
  const paths = ensureDataFolders(
    makeDataPaths({
      data: dataDir,
      resources: options.resourcesDir,
      workspace:
        workspaceDir ?? chooseWorkspace({ dataDir, outside, companies: host.app.companies, hasWindow: host.ownWindow }),
      // The companies of one PC share their model sign-ins.
      accounts: host.app.companies && join(host.app.companies.dir, 'logins'),
    }),
  );
  const log = new RuntimeLog({ dir: paths.logs, console: options.consoleLog });
  guarded(log, 'the places of this company not noted', () =>
    notePlaces({ ...paths, home: outside.home, isGiven: workspaceDir !== undefined }),
  );
  if (!options.fakeEngine && !outside.env.OSTREL_TEST_DATA) {
    guarded(log, 'this company not noted on its PC', () =>
      noteOpened(dataDir, { ...outside, platform: process.platform }),
    );
  }
  log.info('runtime starting', { version, window: host.ownWindow, keys: host.keyHost });
  try {
    return await bringUp(options, paths, log, startedAt);
  } catch (error) {
    log.error('runtime failed to start', { error: errorText(error) });
    log.close();
    throw error;
  }
}

/** Agents work last, when everything they may touch stands. */
async function bringUp(
  options: StartOptions,
  paths: DataPaths,
  log: RuntimeLog,
  startedAt: number,
): Promise<RuntimeHandle> {
  const { host } = options;
  finishReplacement(paths.data);
  beginAnewIfPrepared(paths.data, startedAt);
  await restoreIfStaged(paths, host, log);
  const wasDamaged = isMarkedDamaged(paths.data);
  if (wasDamaged || isShort(databaseFile(paths))) {
    await host.extendBoot?.('restore').catch(() => {});
    await rescueData(paths, log);
  }

  const baseUrl = () => `http://127.0.0.1:${shutdown.network?.http.port}`;
  const core = await buildServices({ ...options, paths, log, baseUrl });
  const { services } = core;
  log.mask = (text) => services.secrets.redact(text);
  const shutdown: Shutdown = new Shutdown(core, log);
  try {
    const network = buildNetwork({ ...options, core, startedAt });
    shutdown.network = network;
    shutdown.watchers.push(startSync(services), () => noteTakenWorkspace(paths));
    await guardedAsync(log, 'left processes not ended', () => services.supervisor.endLeftRunning());
    if (!options.workspaceDir) {
      await guardedAsync(log, 'files of the shared workspace not taken', () => takeUsedFiles(services));
    }
    const leftOpen = reconcile(services);
    openCompany(services, { ...options, leftOpen, onStop: (stop) => shutdown.watchers.push(stop) });
    // Many steps go on without what they could not read. So far nobody has worked on that.
    if (!wasDamaged && isMarkedDamaged(paths.data)) throw new DamagedData('Part of the data file cannot be read.');

    await ensureDemoAccount(services);

    const { port } = await network.http.listen();
    writeRuntimeJson(paths.data, port, options.launchToken);
    installLauncher(services);

    await beginWork(services, network);
    services.catalog.start();
    guarded(log, 'marks of paid hearings not pruned', () => prunePaidMarks(services));
    services.calls.audioPort.start();
    guarded(log, 'voice notes not resumed', () => services.voiceNotes.resume());
    shutdown.watchers.push(new SpeechAutoInstall(services).start());
    shutdown.watchers.push(services.feedback.start());
    if (!options.fakeEngine) services.library.warm();
    shutdown.watchers.unshift(host.onPower((event) => onPowerEvent(services, event)));
    shutdown.watchers.push(scheduleCliUpdates((provider) => updateCodingCli(services, provider)));
    shutdown.watchers.push(new DesktopBadge(services).start());
    services.dispatcher.start();
    network.keepAwake.start();
    shutdown.watchers.push(() => network.keepAwake.stop());
    // What nobody waits for begins once whoever started this knows that it is there.
    const soon = setImmediate(() => {
      void network.http.readAddresses();
      shutdown.watchers.push(followStandards(services), keepFacesMade(services));
    });
    shutdown.watchers.push(() => clearImmediate(soon));
    log.info('runtime ready', { port, ms: Date.now() - startedAt });
    return {
      services,
      core,
      network,
      port,
      attach: (connection, scope = { kind: 'owner' }) => network.rpc.attach(connection, scope),
      shutdown: (reason) => shutdown.run(reason),
    };
  } catch (error) {
    await shutdown.run('start failed');
    throw error;
  }
}

/** Timers stand still while the PC sleeps, so what fell due meanwhile is looked for at once. */
function onPowerEvent({ scheduler, accounts, calendarSources }: Services, event: PowerEvent): void {
  if (event === 'resume' || event === 'unlock') {
    scheduler.arm();
    calendarSources.resumed();
  }
  if (event === 'resume' || event === 'unlock' || event === 'online') accounts.monitor.resume();
}

/**
 * A restore that waits in the data folder is applied before the data file opens. When it fails, the old company
 * starts, unless it could not be put back either.
 */
async function restoreIfStaged(paths: DataPaths, host: HostAdapter, log: Log): Promise<void> {
  if (hasStagedRestore(paths.data)) await host.extendBoot?.('restore').catch(() => {});
  try {
    const opensKey = (record: JsonObject) =>
      openSealedKey(host, record).then(
        (key) => key !== undefined,
        () => false,
      );
    await applyStagedRestore(paths, log, { opensKey });
  } catch (error) {
    if (error instanceof HalfRestored) throw error;
    log.error('staged restore failed', { error: errorText(error) });
  }
}

/** Stops the parts that the start has built so far, and so also cleans up after a start that failed half-way. */
class Shutdown {
  network?: NetworkParts;
  /** The stop functions of the start's own listeners and timers, called before any service stops. */
  readonly watchers: (() => void)[] = [];
  #pending?: Promise<void>;

  constructor(
    private readonly core: RuntimeCore,
    private readonly log: RuntimeLog,
  ) {}

  run(reason: string): Promise<void> {
    this.#pending ??= this.#run(reason);
    return this.#pending;
  }

  async #run(reason: string): Promise<void> {
    const { log } = this;
    log.info('runtime stopping', { reason });
    for (const stop of this.watchers) guarded(log, 'shutdown step failed', stop, { step: 'watchers' });
    await runShutdownSteps(shutdownSteps(this.core.services, this.network), log);
    log.info('runtime stopped', { reason });
    log.close();
  }
}
