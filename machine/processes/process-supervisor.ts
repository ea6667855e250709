import { readdir, readFile } from 'node:fs/promises';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import type { Log } from '../log/log.ts';
import { type EndedCommand, leftRunning, type RunningRecord } from './left-running.ts';
import { type LeaseOptions, type LeaseSupervision, ProcessLease } from './process-lease.ts';
import { type ProcessSystem, thisSystem } from './process-system.ts';
import { killGraceMs, TreeKiller } from './tree-killer.ts';

interface SupervisorOptions {
  log?: Log;
  clock?: Clock;
  system?: ProcessSystem;
  record?: RunningRecord;
}

type LeaseSnapshot = Pick<ProcessLease, 'id' | 'owner' | 'kind' | 'pid' | 'startedAt' | 'lastActiveAt'>;

/** Starts every child process that works for an agent or a service, and sees to it that none outlives the runtime. */
export class ProcessSupervisor {
  readonly #active = new Set<ProcessLease>();
  readonly #killing = new Set<Promise<void>>();
  readonly #endListeners = new Set<(lease: ProcessLease) => void>();
  readonly #system: ProcessSystem;
  readonly #supervision: LeaseSupervision;
  #sequence = 0;
  #stopping = false;

  constructor(private readonly options: SupervisorOptions = {}) {
    const { log, clock = systemClock, system = thisSystem } = options;
    this.#system = system;
    this.#supervision = {
      log,
      clock,
      killer: new TreeKiller(system, log),
      ended: (lease) => this.#ended(lease),
      track: (work) => {
        this.#killing.add(work);
        return work.finally(() => this.#killing.delete(work));
      },
    };
  }

  spawn(options: LeaseOptions): ProcessLease {
    const { command, args = [], cwd, env, stdio = ['pipe', 'pipe', 'pipe'] } = options;
    const child = this.#system.spawn(command, args, {
      cwd,
      env,
      stdio,
      shell: false,
      windowsHide: true,
      // A process group of its own, which one signal reaches whole.
      detached: this.#system.platform !== 'win32',
    });
    const lease = new ProcessLease(++this.#sequence, child, options, this.#supervision);
    this.#active.add(lease);
    this.options.record?.began(lease);
    return lease;
  }

  /** Ends what an earlier runtime left at work when it crashed: the turns that began it are about to begin it again. */
  async endLeftRunning(): Promise<void> {
    const { record, log } = this.options;
    const own = new Set([...this.#active].map(({ pid }) => pid));
    const recorded = (record?.list() ?? []).filter(({ pid }) => !own.has(pid));
    const left = await leftRunning(this.#system, recorded);
    await Promise.all(left.map((pid) => this.#supervision.killer.kill(pid, true)));
    for (const lease of recorded) record?.ended(lease);
    if (left.length > 0) log?.info('ended what the last runtime left running', { count: left.length });
  }

  /**
   * Ends what finished commands have left running. Where the system tells a process's variables, all goes that has these
   * texts among them, wherever it went. Gives how much it found.
   */
  async endBackground(marks: Marks): Promise<number> {
    const { record, log } = this.options;
    const { killer } = this.#supervision;
    const left = this.#left();
    let count = 0;
    if (this.#system.platform === 'win32') {
      for (const command of left) count += await killer.reap({ ...command, spareBrowsers: true });
    } else {
      const own = new Set([process.pid, ...[...this.#active].flatMap(({ pid }) => pid ?? [])]);
      count = await killer.endEach([...left.map(({ pid }) => pid), ...(await processesWith(marks))], own);
    }
    for (const { pid } of left) record?.forgetLeft(pid);
    if (count > 0) log?.info('ended what commands had left running', { count });
    return count;
  }

  /** Waits until no other process of the group runs. */
  async spawnAlone(options: LeaseOptions & { group: string }): Promise<ProcessLease> {
    for (;;) {
      const holder = [...this.#active].find(({ group }) => group === options.group);
      if (!holder) break;
      await holder.exited;
    }
    if (this.#stopping) throw new Error('The app is stopping: no new process.');
    return this.spawn(options);
  }

  leases(): LeaseSnapshot[] {
    return [...this.#active].map(({ id, owner, kind, pid, startedAt, lastActiveAt }) => {
      return { id, owner, kind, pid, startedAt, lastActiveAt };
    });
  }

  onEnd(listener: (lease: ProcessLease) => void): () => void {
    this.#endListeners.add(listener);
    return () => void this.#endListeners.delete(listener);
  }

  /** Resolves when every tree is gone, also those released earlier. A stop in a hurry shortens their grace. */
  async killAll(graceMs = killGraceMs): Promise<void> {
    this.#stopping = true;
    this.#supervision.killer.endGraceWithin(graceMs);
    for (const lease of this.#active) void lease.release();
    while (this.#killing.size > 0) await Promise.all(this.#killing);
  }

  /** The ended commands that may have something running. An id that is in use again is another program's. */
  #left(): EndedCommand[] {
    const { record } = this.options;
    const commands = record?.leftByCommands() ?? [];
    if (this.#system.platform === 'win32') return commands;
    const isLeft = ({ pid }: EndedCommand) => !this.#system.signal(pid, 0) && this.#system.signal(-pid, 0);
    for (const command of commands) if (!isLeft(command)) record?.forgetLeft(command.pid);
    return commands.filter(isLeft);
  }

  #ended(lease: ProcessLease): void {
    this.#active.delete(lease);
    const { record, clock = systemClock } = this.options;
    record?.ended(lease);
    const { pid, startedAt } = lease;
    if (lease.background && pid) {
      record?.left({ pid, startedAt, endedAt: clock.now() });
      this.#left();
    }
    for (const listener of this.#endListeners) {
      try {
        listener(lease);
      } catch {
        // One listener's failure is no concern of the others.
      }
    }
  }
}

/** Texts that stand in a process's environment, each from the name of a variable on. */
type Marks = readonly [string, ...string[]];

/** The processes that were started with all these texts in their environment. Only Linux tells. */
async function processesWith(marks: Marks): Promise<number[]> {
  const names = (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name));
  const found: number[] = [];
  for (const name of names) {
    // Those of other accounts cannot be read.
    const variables = await readFile(`/proc/${name}/environ`, 'utf8').catch(() => '');
    if (variables && marks.every((mark) => `\0${variables}`.includes(`\0${mark}`))) found.push(Number(name));
  }
  return found;
}
