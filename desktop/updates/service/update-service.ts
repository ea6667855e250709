import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { compareVersions } from '../../../common/compare-versions.ts';
import type { RuntimeEvents } from '../../../common/events.ts';
import { asObject } from '../../../common/json.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { latestFile, type Machine, releaseFile } from '../feed/release-files.ts';
import { type InstallAuthorization, InstallRefusal, type Updater, type UpdaterEvent } from '../updater.ts';
import { NamedTimers } from './named-timers.ts';
import { type RestartFacts, type RestartVerdict, restartGate } from './restart-gate.ts';
import { passwordText, updateTexts } from './texts.ts';

export type UpdateState = RuntimeEvents['update.state'];
type Failure = NonNullable<UpdateState['failure']>;

export interface UpdateServiceOptions {
  updater: Updater;
  /** An installed app that can be updated. */
  enabled: boolean;
  machine: Machine;
  version: string;
  /** The address of the releases. */
  feed: string;
  autoDownload(): boolean;
  /** Whether this system says when the person last did something. */
  knowsIdle: boolean;
  facts(): Promise<RestartFacts>;
  /** Saves and stops all that the install would interrupt, or fails. */
  prepareInstall(version?: string): Promise<void>;
  /** Brings it back. */
  cancelInstall(): Promise<void>;
  openExternal(address: string): Promise<void>;
  changed(state: UpdateState): void;
  log(text: string): void;
  clock?: Clock;
  timers?: Timers;
}

const firstCheckMs = 3 * secondMs;
const afterResumeMs = 30 * secondMs;
const regularMs = 6 * hourMs;
const gapMs = 15 * minuteMs;
const hintGapMs = 30 * secondMs;
const announcedMs = 10 * secondMs;
const installMs = 20 * secondMs;

const unknownFacts: RestartFacts = { rendererReady: false, runtimeReady: false, idleSeconds: 0 };

/** Keeps the app current: it decides when the updater looks, fetches and installs, and says how far that is. */
export class UpdateService {
  readonly #timers: NamedTimers<'check' | 'restart' | 'install'>;
  readonly #clock: Clock;
  readonly #hinted = new Set<string>();
  #state: UpdateState;
  #busy = false;
  #running?: 'check' | 'download';
  #opening = false;
  #pendingDownload = false;
  /** Only the person's click installs. */
  #deferred = false;
  #lastCheck = Number.NEGATIVE_INFINITY;
  #failures = 0;
  #evaluating = false;
  /** Also for what changes while it is under way. */
  #evaluationWanted = false;
  #disposed = false;
  /** Its install did not land. */
  #failedVersion?: string;

  constructor(private readonly options: UpdateServiceOptions) {
    const { updater, enabled, machine, version, feed, knowsIdle, timers = unrefTimers, clock = systemClock } = options;
    this.#timers = new NamedTimers(timers);
    this.#clock = clock;
    const file = releaseFile(machine);
    this.#state = dropUndefined({
      status: enabled ? ('idle' as const) : ('development' as const),
      version,
      percent: 0,
      automaticInstall: updater.installsItself,
      downloadURL: enabled && file ? latestFile(feed, file) : undefined,
      needsPassword: updater.authorizeInstall !== undefined,
      waitsForPress: knowsIdle ? undefined : true,
    });
    updater.on((event) => this.#hear(event));
  }

  get state(): UpdateState {
    return { ...this.#state };
  }

  /** The app ends. */
  get disposed(): boolean {
    return this.#disposed;
  }

  get active(): boolean {
    return !this.#disposed && this.options.enabled;
  }

  start(delayMs = firstCheckMs): void {
    if (this.active) this.#armCheck(delayMs);
  }

  dispose(): void {
    this.#disposed = true;
    this.#timers.clearAll();
  }

  async focused(): Promise<UpdateState> {
    if (this.active && !this.#busy) await this.options.updater.checkInstalled?.().catch(() => {});
    return this.#sinceCheck() >= this.#checkGap() ? this.check('background') : this.state;
  }

  resumed(): void {
    this.start(afterResumeMs);
  }

  /** Another PC of the person runs this version. */
  async siblingVersion(version: string): Promise<void> {
    const { version: own } = this.options;
    if (!this.active || this.#hinted.has(version) || !(compareVersions(version, own) > 0)) return;
    this.#hinted.add(version);
    this.options.log('a linked PC runs a newer version; checking for the update');
    if (this.#sinceCheck() >= hintGapMs) await this.check('background');
  }

  async installFailed(version: string): Promise<void> {
    this.#failedVersion = version;
    this.#publish({});
    await this.evaluateRestart();
  }

  async check(source: 'person' | 'background' = 'person'): Promise<UpdateState> {
    const { updater, log } = this.options;
    if (!this.active || this.#busy || isUnderway(this.#state)) return this.state;
    this.#lastCheck = this.#clock.now();
    const isGood = await this.#run('check', () => updater.checkForUpdates(), source);
    if (this.#disposed) return this.state;
    if (isGood) {
      if (this.#failures > 0) log(`update check works again after ${this.#failures} failed`);
      this.#failures = 0;
      const { status, availableVersion = '' } = this.#state;
      if (source === 'person') log(`update check asked: ${status} ${availableVersion}`.trimEnd());
    }
    this.#armCheck(this.#nextCheckMs());
    if (this.#pendingDownload) {
      this.#pendingDownload = false;
      await this.download();
    }
    return this.state;
  }

  async download(): Promise<UpdateState> {
    const { status, automaticInstall } = this.#state;
    if (!this.active || !automaticInstall || this.#busy || status !== 'available') return this.state;
    this.#publish({ status: 'downloading', percent: 0, message: undefined, failure: undefined });
    await this.#run('download', () => this.options.updater.downloadUpdate());
    await this.evaluateRestart();
    return this.state;
  }

  /** The person's button: it goes as far as it can. */
  async apply(): Promise<UpdateState> {
    if (this.#state.status === 'error') {
      const wasKnown = this.#state.availableVersion !== undefined;
      await this.check();
      if (!wasKnown) return this.state;
    }
    if (this.#state.status === 'available') {
      if (!this.#state.automaticInstall) return this.#openDownloadPage();
      await this.download();
    }
    return this.#state.status === 'downloaded' ? this.install(false) : this.state;
  }

  /** Until the app starts anew. */
  defer(): UpdateState {
    this.#deferred = true;
    this.#timers.clear('restart');
    this.#publish({ restartAt: undefined });
    return this.state;
  }

  async autoDownloadChanged(): Promise<void> {
    const { status, availableVersion } = this.#state;
    if (this.options.autoDownload() && status === 'available' && availableVersion !== this.#failedVersion) {
      void this.download();
    }
    await this.evaluateRestart();
  }

  async install(automatic: boolean): Promise<UpdateState> {
    const { updater, prepareInstall, log } = this.options;
    const { status, needsPassword, availableVersion } = this.#state;
    if (this.#disposed) return this.state;
    if (status !== 'downloaded') throw new Error('Download the update before restarting.');
    if (this.#busy || (automatic && needsPassword)) return this.state;
    this.#busy = true;
    this.#timers.clear('restart');
    let authorization: InstallAuthorization | undefined;
    try {
      const message = needsPassword ? passwordText(availableVersion) : undefined;
      this.#publish({ status: 'installing', percent: 100, failure: undefined, restartAt: undefined, message });
      if (needsPassword) {
        authorization = await updater.authorizeInstall?.(availableVersion ?? '');
        this.#publish({ message: undefined });
      }
      this.#refuseWhenDisposed();
      if (this.#isInstalling) await prepareInstall(availableVersion);
      this.#refuseWhenDisposed();
      if (!this.#isInstalling) {
        authorization?.abort();
        this.#cancelInstall();
        return this.state;
      }
      if (automatic && (await this.#verdict()).now !== 'restart') {
        this.#cancelInstall();
        this.#publish({ status: 'downloaded' });
        return this.state;
      }
      await authorization?.run();
      this.#timers.set('install', () => this.#installTimedOut(), installMs);
      log('update installer requested: silent, run after install');
      updater.quitAndInstall();
      return this.state;
    } catch (error) {
      authorization?.abort();
      if (!(error instanceof InstallRefusal)) {
        this.#fail(error, 'restart');
        throw new Error('Could not restart to update. Please try again.');
      }
      this.#refused(error);
      if (error.quiet) return this.state;
      throw new Error(error.message);
    } finally {
      this.#busy = false;
    }
  }

  /** Restarts into a downloaded update while nobody minds, and says so a moment before. */
  async evaluateRestart(): Promise<void> {
    this.#evaluationWanted = true;
    if (this.#evaluating) return;
    this.#evaluating = true;
    let isDue = false;
    while (this.#evaluationWanted) {
      this.#evaluationWanted = false;
      isDue = await this.#planRestart();
    }
    this.#evaluating = false;
    if (isDue) await this.install(true).catch(() => {});
  }

  /** Says whether its announced time has come. */
  async #planRestart(): Promise<boolean> {
    this.#timers.clear('restart');
    const verdict = this.#canRestart && (await this.#verdict());
    if (!verdict || !this.#canRestart) return false;
    if (verdict.now !== 'restart') {
      this.#hideRestart();
      if (verdict.now === 'wait' && verdict.ms) this.#armRestart(verdict.ms);
      return false;
    }
    const now = this.#clock.now();
    const { restartAt = now + announcedMs } = this.#state;
    if (!this.#state.restartAt) this.#publish({ restartAt });
    if (restartAt <= now) return true;
    this.#armRestart(restartAt - now);
    return false;
  }

  /** Not so when the updater has failed since. */
  get #isInstalling(): boolean {
    return this.#state.status === 'installing';
  }

  get #canRestart(): boolean {
    return !this.#disposed && !this.#busy && this.#state.status === 'downloaded';
  }

  async #verdict(): Promise<RestartVerdict> {
    const { autoDownload, facts } = this.options;
    const { automaticInstall, needsPassword, waitsForPress } = this.#state;
    const mayEver = this.active && Boolean(automaticInstall) && autoDownload() && !needsPassword && !waitsForPress;
    return restartGate(mayEver, mayEver ? await facts().catch(() => unknownFacts) : unknownFacts);
  }

  async #run(what: 'check' | 'download', work: () => Promise<void>, source?: 'person' | 'background') {
    this.#busy = true;
    this.#running = what;
    try {
      await work();
      return true;
    } catch (error) {
      this.#fail(error, what, source);
      return false;
    } finally {
      this.#busy = false;
      this.#running = undefined;
    }
  }

  #hear(event: UpdaterEvent): void {
    if (this.#disposed) return;
    const { availableVersion } = this.#state;
    const fine = { message: undefined, failure: undefined };
    switch (event.type) {
      case 'manual-only':
        this.#publish({ automaticInstall: false });
        break;
      case 'checking-for-update':
        if (!availableVersion) this.#publish({ status: 'checking', ...fine });
        break;
      case 'update-available':
        this.#offer(event.version);
        break;
      case 'update-not-available':
        this.#publish({ status: 'current', availableVersion: undefined, percent: 0, ...fine });
        break;
      case 'download-progress':
        this.#publish({ status: 'downloading', percent: Math.min(100, Math.max(0, Math.round(event.percent))) });
        break;
      case 'update-downloaded':
        this.#publish({ status: 'downloaded', percent: 100, restartAt: undefined, ...fine });
        void this.evaluateRestart();
        break;
      case 'update-installed':
        this.#offerRestart(event.version);
        break;
      case 'error':
        if (!this.#running) this.#fail(event.error);
    }
  }

  #offer(version: string): void {
    if (version !== this.#state.availableVersion) this.options.log(`update available: ${version}`);
    this.#publish({ status: 'available', availableVersion: version, message: undefined, failure: undefined });
    const isWanted = this.options.autoDownload() && this.#state.automaticInstall && version !== this.#failedVersion;
    if (isWanted) this.#pendingDownload = true;
  }

  #offerRestart(version: string): void {
    const { status, needsPassword, availableVersion } = this.#state;
    const isOffered = status === 'downloaded' && !needsPassword && availableVersion === version;
    if (this.#isInstalling || isOffered) return;
    this.options.log(`another company has installed ${version}; a restart is missing`);
    const ready = { status: 'downloaded', availableVersion: version, percent: 100, automaticInstall: true } as const;
    const outdated = { needsPassword: undefined, restartAt: undefined, message: undefined, failure: undefined };
    this.#publish({ ...ready, ...outdated });
    void this.evaluateRestart();
  }

  #fail(error: unknown, kind?: 'check' | 'download' | 'restart', source = 'background'): void {
    if (this.#disposed) return;
    const { status, failure: lastFailure, message } = this.#state;
    const wasInstalling = status === 'installing';
    this.#pendingDownload = false;
    if (wasInstalling) {
      this.#deferred = true;
      this.#cancelInstall();
    }
    this.#timers.clear('install');
    if (kind === 'check') this.#failures++;
    const failure = failureOf({ wasInstalling, kind, status, lastFailure });
    const { code } = asObject(error);
    const shownCode = typeof code === 'string' && /^[A-Z][A-Z\d_]{0,63}$/.test(code) ? ` (${code})` : '';
    const isOldNews = kind === 'check' && source === 'background' && this.#failures > 1;
    if (!isOldNews) this.options.log(`update ${failure} failed${shownCode}`);
    if (kind === 'check' && status === 'available') return;
    const isKnown = failure === 'restart' || failure === 'download' || kind === 'check';
    this.#publish({
      status: wasInstalling ? 'downloaded' : 'error',
      failure,
      restartAt: undefined,
      message: isKnown ? updateTexts[failure] : (status === 'error' && message) || updateTexts.check,
    });
  }

  #refused({ next, message }: InstallRefusal): void {
    this.#cancelInstall();
    this.options.log(`update not installed (${next})`);
    const offers = {
      redownload: { status: 'error', failure: 'download' },
      manual: { status: 'available', automaticInstall: false, needsPassword: undefined, failure: undefined },
      retry: { status: 'downloaded', failure: 'restart' },
    } as const;
    this.#publish({ ...offers[next], message });
  }

  /** The app should have ended by now. */
  #installTimedOut(): void {
    if (this.#isInstalling) this.#fail(undefined, 'restart');
  }

  #cancelInstall(): void {
    this.options.cancelInstall().catch(() => {});
  }

  #refuseWhenDisposed(): void {
    if (this.#disposed) throw new Error('The app ends.');
  }

  async #openDownloadPage(): Promise<UpdateState> {
    const { feed, openExternal } = this.options;
    if (this.#opening) return this.state;
    this.#opening = true;
    try {
      const address = this.#state.downloadURL ?? `${feed}/latest`;
      if (!address.startsWith('https://')) throw new Error('Only https download links are opened.');
      await openExternal(address);
    } catch {
      this.#publish({ status: 'error', failure: 'open', restartAt: undefined, message: updateTexts.open });
    } finally {
      this.#opening = false;
    }
    return this.state;
  }

  #armCheck(ms: number): void {
    const run = async () => {
      await this.check('background');
      if (this.active && !this.#timers.has('check')) this.#armCheck(this.#nextCheckMs());
    };
    this.#timers.set('check', () => void run(), ms);
  }

  #armRestart(ms: number): void {
    this.#timers.set('restart', () => void this.evaluateRestart(), ms);
  }

  #nextCheckMs(): number {
    return this.#failures > 0 ? this.#checkGap() : regularMs;
  }

  #checkGap(): number {
    return this.#failures > 0 ? Math.max(gapMs, backoffDelay(this.#failures, backoffTable.work)) : gapMs;
  }

  #sinceCheck(): number {
    return this.#clock.now() - this.#lastCheck;
  }

  #hideRestart(): void {
    if (this.#state.restartAt) this.#publish({ restartAt: undefined });
  }

  #publish(changes: Partial<UpdateState>): void {
    const { status: before } = this.#state;
    const { availableVersion, ...state } = { ...this.#state, ...changes };
    const hasFailed = availableVersion !== undefined && availableVersion === this.#failedVersion;
    const waitsForPress = !this.options.knowsIdle || this.#deferred || hasFailed || undefined;
    this.#state = dropUndefined({ ...state, availableVersion, waitsForPress });
    const { status } = this.#state;
    if (status !== before && isUnderway(this.#state)) this.options.log(`update state: ${status}`);
    this.options.changed(this.state);
  }
}

/** A newer version is on its way, or here. */
function isUnderway({ status }: Partial<UpdateState>): boolean {
  return status === 'downloading' || status === 'downloaded' || status === 'installing';
}

function failureOf(now: { wasInstalling: boolean; kind?: Failure; status?: string; lastFailure?: Failure }): Failure {
  if (now.wasInstalling) return 'restart';
  return now.kind ?? (now.status === 'downloading' ? 'download' : (now.lastFailure ?? 'check'));
}
