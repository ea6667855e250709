import type { ChildProcess, StdioOptions } from 'node:child_process';
import { errorText } from '../../common/errors.ts';
import type { Clock } from '../../common/time/clock.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import type { Log } from '../log/log.ts';
import { killGraceMs, type TreeKiller } from './tree-killer.ts';

export interface LeaseOptions {
  command: string;
  args?: readonly string[];
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  stdio?: StdioOptions;
  /** A kind and an optional detail, such as "detect:tailscale". */
  owner: string;
  kind?: 'light' | 'heavy';
  group?: string;
  /** Released after this long without `touch`. */
  idleMs?: number;
  /** It carries an agent's turn: what it leaves behind is ended too. */
  turn?: boolean;
  /** What it leaves behind goes on, until `endBackground`. */
  background?: boolean;
}

export interface LeaseSupervision {
  clock: Clock;
  log?: Log;
  killer: TreeKiller;
  ended(lease: ProcessLease): void;
  /** Killing that may outlast the lease; the supervisor does not stop before it is over. */
  track(work: Promise<void>): Promise<void>;
}

/** One supervised child process. */
export class ProcessLease {
  readonly owner: string;
  readonly kind: 'light' | 'heavy';
  readonly group?: string;
  readonly background: boolean;
  readonly pid: number | undefined;
  readonly startedAt: number;
  lastActiveAt: number;
  /** The exit code; nothing when the process did not start or was ended by a signal. */
  readonly exited: Promise<number | undefined>;

  #running = true;
  #turn: boolean;
  #spareBrowsers = false;
  #idleTimer: unknown;
  #release?: Promise<void>;
  #grace?: Promise<void>;

  constructor(
    readonly id: number,
    readonly child: ChildProcess,
    private readonly options: LeaseOptions,
    private readonly supervision: LeaseSupervision,
  ) {
    this.owner = options.owner;
    this.kind = options.kind ?? 'heavy';
    this.group = options.group;
    this.background = options.background ?? false;
    this.pid = child.pid;
    this.startedAt = this.lastActiveAt = supervision.clock.now();
    this.#turn = options.turn ?? false;
    this.exited = new Promise((resolve) => {
      const end = (code?: number | null) => {
        resolve(code ?? undefined);
        this.#ended();
      };
      child.once('exit', end);
      // A process that did start reports a failed signal here too, and lives on.
      child.on('error', () => this.pid === undefined && end());
    });
    // Writing to a process that has just ended must not end the runtime.
    child.stdin?.on('error', () => {});
    this.touch();
  }

  touch(): void {
    const { idleMs } = this.options;
    this.lastActiveAt = this.supervision.clock.now();
    unrefTimers.clear(this.#idleTimer);
    if (idleMs && this.#running && !this.#release) this.#idleTimer = unrefTimers.set(() => this.#idled(), idleMs);
  }

  carriesTurn(): void {
    this.#turn = true;
  }

  /** From now on the person's browsers are spared when the tree is ended. */
  mayOpenBrowser(): void {
    this.#spareBrowsers = true;
  }

  /** Ends the process and everything it started. Never fails. */
  release(): Promise<void> {
    unrefTimers.clear(this.#idleTimer);
    this.#release ??= this.supervision.track(this.#endTree());
    return this.#release;
  }

  /** Gives the process time to end by itself. Only the first call's time counts. */
  releaseAfter(ms: number): Promise<void> {
    this.#grace ??= this.#releaseUnlessEnded(ms);
    return this.#grace;
  }

  async #releaseUnlessEnded(ms: number): Promise<void> {
    if (await this.#endsWithin(ms)) return;
    const level = this.#turn ? 'warn' : 'info';
    this.supervision.log?.[level]('process still running after its grace: killing its tree', { owner: this.owner });
    await this.release();
    await this.exited;
  }

  async #endTree(): Promise<void> {
    if (this.#running && this.pid !== undefined) {
      await this.supervision.killer.kill(this.pid, this.#spareBrowsers).catch((error) => {
        this.supervision.log?.warn('kill tree failed', { owner: this.owner, error: errorText(error) });
      });
      if (this.#running) this.child.kill('SIGKILL');
    }
    await this.#endsWithin(killGraceMs);
  }

  #endsWithin(ms: number): Promise<boolean> {
    return new Promise((resolve) => {
      const timer = unrefTimers.set(() => resolve(false), ms);
      void this.exited.then(() => {
        unrefTimers.clear(timer);
        resolve(true);
      });
    });
  }

  #idled(): void {
    void this.release();
  }

  #ended(): void {
    if (!this.#running) return;
    this.#running = false;
    unrefTimers.clear(this.#idleTimer);
    this.supervision.ended(this);
    if (this.#turn && this.pid !== undefined) void this.supervision.track(this.#reap(this.pid));
  }

  async #reap(pid: number): Promise<void> {
    const { killer, clock, log } = this.supervision;
    const ended = { pid, startedAt: this.startedAt, endedAt: clock.now(), spareBrowsers: this.#spareBrowsers };
    const count = await killer.reap(ended);
    if (count > 0) log?.warn('ended processes a CLI left behind', { owner: this.owner, count });
  }
}
