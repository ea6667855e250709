import { existsSync } from 'node:fs';
import { debInstallCommand } from '../../common/desktop/deb-install-command.ts';
import { linkRole } from '../../common/devices/link-role.ts';
import { errorText, OstrelError, throwUnavailable } from '../../common/errors.ts';
import { type Device, isOtherPc } from '../../common/records/device.ts';
import { secondMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';
import type { Machine } from './feed/release-files.ts';
import { type HelperLaunch, type HelperOutcome, runHelper } from './install/helper-launch.ts';
import type { RestartFacts } from './service/restart-gate.ts';
import { UpdateService, type UpdateServiceOptions, type UpdateState } from './service/update-service.ts';
import { InstallRefusal } from './updater.ts';

export interface UpdateFacadeOptions
  extends Pick<
    UpdateServiceOptions,
    'updater' | 'enabled' | 'version' | 'feed' | 'autoDownload' | 'openExternal' | 'clock'
  > {
  machine: Machine;
  window: Pick<WindowChannel, 'pageReady' | 'prepareRestart'>;
  /** Beside the window's page, the person has something here that a restart would take from them. */
  holdsWork(): Promise<boolean>;
  /** Asks the person where something that they wrote on a website is not sent. */
  mayLeave(): Promise<boolean>;
  /** Missing where nobody knows; then the app never restarts by itself. */
  idleSeconds?(): Promise<number>;
  link: Pick<RuntimeLink, 'rpc' | 'stop' | 'start'>;
  /** For the window and the runtime. */
  publish(state: UpdateState): void;
  /** Makes the helper that installs a file, where the app can replace itself. */
  helperFor?(file: string): HelperLaunch;
  logs: string;
  /** Ends the app. */
  quit(): void;
  log(text: string): void;
  timers?: Timers;
  run?(launch: HelperLaunch, outcome: HelperOutcome): void;
}

const draftsMs = 8 * secondMs;
const prepareMs = 30 * secondMs;
const fileInstallMs = 50 * secondMs;
const firstAnswerMs = 10 * secondMs;
const afterCheckMs = 3 * secondMs;

/** What the rest of the desktop process has of updates. It also stops the app for an install, and brings it back. */
export class UpdateFacade {
  readonly service: UpdateService;
  readonly #timers: Timers;
  readonly #watchers = new Set<(state: UpdateState) => void>();
  /** "paused": the runtime has stopped its work. "drained": it has ended. "committed": so does the app. */
  #stage: 'running' | 'paused' | 'drained' | 'committed' = 'running';
  /** The install that stops the app. There may be one at a time, and only that one brings the app back. */
  #install?: object;
  #stopping?: Promise<void>;
  #launch?: HelperLaunch;
  #quitAnnounced = false;

  constructor(private readonly options: UpdateFacadeOptions) {
    const { publish, timers = unrefTimers } = options;
    this.#timers = timers;
    this.service = new UpdateService({
      ...options,
      timers,
      knowsIdle: options.idleSeconds !== undefined,
      facts: () => this.#facts(),
      prepareInstall: (version) => this.#drain(this.service, version),
      cancelInstall: () => this.#resume(this.service),
      changed: (state) => {
        for (const watcher of [...this.#watchers]) watcher(state);
        publish(state);
      },
    });
  }

  /** The runtime is stopped for an install. */
  get draining(): boolean {
    return this.#stage === 'drained';
  }

  /** The app quits, and there is nothing left to stop. */
  commitDrainedQuit(): boolean {
    if (!this.draining) return false;
    this.#stage = 'committed';
    this.service.dispose();
    return true;
  }

  /** What the log says then, for the helper that waits. */
  get quitReadyLine(): string | undefined {
    return this.#launch?.quitReadyLine;
  }

  /** For the updater, whose installer waits for the end of the app. */
  readonly quitForUpdate = (launch?: HelperLaunch): void => {
    this.#launch = launch;
    this.#quitAnnounced = true;
    this.options.quit();
  };

  /** An update wanted to quit, but its installer came too late: the app goes on. */
  blockFailedUpdateQuit(): boolean {
    const { status, failure } = this.service.state;
    const isBlocked = this.#quitAnnounced && status === 'downloaded' && failure === 'restart';
    this.#quitAnnounced = false;
    return isBlocked;
  }

  /** Another PC of the person asks for it. Answers soon, and goes on. */
  async updateNow(): Promise<UpdateState> {
    const { service } = this;
    const checked = service.check();
    const said = this.#once(({ status }) => !isUnderWay(status, 'idle', 'checking'), firstAnswerMs);
    const state = await Promise.race([said, checked]);
    this.#goOn(checked).catch((error) => {
      this.options.log(`update from another PC did not go on: ${errorText(error)}`);
    });
    return state;
  }

  /** A build of the app that the person or an agent has. Ends the app when all goes well. */
  async installFile(path: string): Promise<void> {
    const { logs, log, run = (launch, outcome) => runHelper(launch, { logs }, outcome) } = this.options;
    const install = {};
    try {
      const launch = this.#fileLaunch(path);
      await this.#drain(install);
      log('installing a build from a file');
      run(launch, {
        started: () => {
          this.#watchFileInstall(install);
          this.quitForUpdate(launch);
        },
        failed: () => {
          log('install helper did not start; resuming');
          void this.#resume(install);
        },
      });
    } catch (error) {
      // The runtime has paused by itself for this install.
      const why = errorText(error);
      if (this.#stage === 'running' && (!this.#install || this.#install === install)) await this.#cancelRestart(why);
      await this.#resume(install, why);
      log(`install from a file failed: ${why}`);
      throw error;
    }
  }

  /** The runtime runs again: it knows whether the last install landed. Without it, no restart could be planned. */
  async runtimeUp(): Promise<void> {
    const { notice } = await this.options.link.rpc.call('system.info');
    if (notice?.failed && notice.to) await this.service.installFailed(notice.to);
    else await this.service.evaluateRestart();
  }

  /** One of the person's own PCs may run a newer version. */
  deviceSeen(device: Omit<Device, 'publicKey'>): void {
    const { caps } = device;
    const isOwnPc = isOtherPc(device) && linkRole(device) === 'ceo' && device.status === 'online';
    if (isOwnPc && caps.version) void this.service.siblingVersion(caps.version);
  }

  async #facts(): Promise<RestartFacts> {
    const { window, idleSeconds, link, holdsWork } = this.options;
    const [idle = 0, isReady] = await Promise.all([
      idleSeconds?.(),
      this.draining || link.rpc.call('system.restartReadiness').then(({ ready }) => ready),
    ]);
    // Websites are asked only when nothing else is in the way.
    const runtimeReady = isReady && !(await holdsWork());
    return { rendererReady: window.pageReady, runtimeReady, idleSeconds: idle };
  }

  async #drain(install: object, to?: string): Promise<void> {
    if (this.service.disposed) throw new Error('The app is already quitting for an install.');
    if (this.#install && this.#install !== install) throw new Error('Another install is under way.');
    this.#install = install;
    this.#stopping = this.#stop(to).finally(() => (this.#stopping = undefined));
    await this.#stopping;
  }

  async #stop(to?: string): Promise<void> {
    const { window, link, log, mayLeave } = this.options;
    if (!(await mayLeave())) throw new InstallRefusal('Something on a website is not sent yet.', 'retry', true);
    if (!(await window.prepareRestart(draftsMs))) {
      throw new Error('The window did not confirm that its drafts are saved.');
    }
    try {
      await link.rpc.call('system.prepareRestart', to ? { to } : {}, prepareMs);
      this.#stage = 'paused';
    } catch (error) {
      if (!(error instanceof OstrelError && error.code === 'unavailable')) {
        // One that answers too late would stay paused.
        void this.#cancelRestart(errorText(error));
        throw error;
      }
    }
    await link.rpc.call('devices.bye', { reason: 'update' }).catch(() => {});
    await link.stop('update');
    if (this.service.disposed) throw new Error('The person has quit the app.');
    this.#stage = 'drained';
    log('drained for update install');
  }

  async #resume(install: object, why?: string): Promise<void> {
    if (this.#stopping) await this.#stopping.catch(() => {});
    const before = this.#stage;
    if (this.service.disposed || this.#install !== install) return;
    this.#install = undefined;
    this.#stage = 'running';
    if (before === 'running') return;
    if (before === 'drained') this.options.link.start();
    else await this.#cancelRestart(why);
    this.options.log('update install cancelled; resumed');
  }

  /** The runtime tells the agent that wanted the install why none comes. */
  async #cancelRestart(why?: string): Promise<void> {
    await this.options.link.rpc.call('system.prepareRestart', { cancel: true, why }, prepareMs).catch(() => {});
  }

  #fileLaunch(path: string): HelperLaunch {
    const { machine, helperFor } = this.options;
    if (machine.platform === 'darwin') throwUnavailable('This app cannot install a build from a file here.');
    if (machine.deb) {
      throwUnavailable(
        `This app was installed from a .deb package, so a build from a file is not installed from here. In a terminal, as in: ${debInstallCommand}`,
      );
    }
    if (!existsSync(path)) throw new OstrelError('not_found', 'The installer file does not exist.');
    return (
      helperFor?.(path) ?? throwUnavailable('This app was not started from an AppImage, so it cannot replace itself.')
    );
  }

  #watchFileInstall(install: object): void {
    this.#timers.set(() => {
      if (this.service.disposed || this.#install !== install) return;
      this.options.log('INSTALL FAILED: the app did not end within 50 s; the runtime resumes');
      void this.#resume(install);
    }, fileInstallMs);
  }

  async #goOn(checked: Promise<UpdateState>): Promise<void> {
    const { service } = this;
    await checked;
    await new Promise<void>((resolve) => this.#timers.set(resolve, afterCheckMs));
    await this.#once(({ status }) => !isUnderWay(status, 'checking', 'downloading'));
    const { status, needsPassword, automaticInstall } = service.state;
    if (status === 'available' && automaticInstall) await (needsPassword ? service.download() : service.apply());
    else if (status === 'downloaded' && !needsPassword) await service.apply();
  }

  /** The first state that fits, or the one after a while. */
  #once(fits: (state: UpdateState) => boolean, limitMs?: number): Promise<UpdateState> {
    return new Promise((resolve) => {
      const settle = () => {
        this.#timers.clear(timer);
        this.#watchers.delete(look);
        resolve(this.service.state);
      };
      const timer = limitMs === undefined ? undefined : this.#timers.set(settle, limitMs);
      const look = (state: UpdateState) => void (fits(state) && settle());
      this.#watchers.add(look);
      look(this.service.state);
    });
  }
}

const isUnderWay = (status: UpdateState['status'], ...steps: UpdateState['status'][]) => steps.includes(status);
