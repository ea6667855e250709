import { setTimeout as sleep } from 'node:timers/promises';
import type { Log } from '../log/log.ts';
import { type ProcessSystem, runSystemTool } from './process-system.ts';
import { listProcesses, treeWithoutBrowsers } from './process-tree.ts';

/** How long a process may take to end after SIGTERM. */
export const killGraceMs = 3_000;
const afterKillMs = 500;
const pollMs = 20;
const creationSlackMs = 2_000;

interface EndedProcess {
  pid: number;
  startedAt: number;
  endedAt: number;
  spareBrowsers: boolean;
}

/** Ends processes together with everything they started. */
export class TreeKiller {
  #lastGraceAt = Number.POSITIVE_INFINITY;

  constructor(
    private readonly system: ProcessSystem,
    private readonly log?: Log,
  ) {}

  /** Resolves once the tree is gone. */
  async kill(pid: number, spareBrowsers: boolean): Promise<void> {
    const pids = spareBrowsers && this.system.platform !== 'darwin' ? await this.#treeToEnd(pid) : undefined;
    if (this.system.platform !== 'win32') await this.#terminate(pids ?? [-pid]);
    else if (pids) await this.#taskkillEach(pids);
    else await this.#taskkill(['/PID', String(pid), '/T', '/F']);
  }

  /** Ends what a process left behind, and says how much it found. */
  async reap(ended: EndedProcess): Promise<number> {
    if (this.system.platform === 'win32') return this.#reapOrphans(ended);
    const { pid, spareBrowsers } = ended;
    if (!this.system.signal(-pid, spareBrowsers ? 0 : 'SIGKILL')) return 0;
    if (spareBrowsers) await this.kill(pid, true);
    return 1;
  }

  /**
   * Ends these processes, the groups that ended ones have left, and what descends from either; no browser, and nothing in
   * the groups to spare. Not for Windows.
   */
  async endEach(roots: readonly number[], spared: ReadonlySet<number>): Promise<number> {
    const list = await listProcesses(this.system);
    const groups = new Map(list.map(({ pid, group }) => [pid, group]));
    const found = new Set(roots.flatMap((root) => treeWithoutBrowsers(list, root)));
    const isSpared = (pid: number) => spared.has(pid) || spared.has(groups.get(pid) ?? 0);
    const targets = [...found].filter((pid) => groups.has(pid) && !isSpared(pid));
    await this.#terminate(targets);
    return targets.length;
  }

  /** No grace, running or still to come, lasts beyond this time from now. */
  endGraceWithin(ms: number): void {
    this.#lastGraceAt = performance.now() + ms;
  }

  async #treeToEnd(pid: number): Promise<number[]> {
    const list = await listProcesses(this.system);
    if (list.length === 0) {
      this.log?.warn('processes not listed: ending only the process itself, so no browser is hit', { pid });
    }
    return treeWithoutBrowsers(list, pid);
  }

  async #terminate(targets: number[]): Promise<void> {
    const graceEnd = performance.now() + killGraceMs;
    const stubborn = await this.#signalAndWait(targets, 'SIGTERM', () => Math.min(graceEnd, this.#lastGraceAt));
    const waitEnd = performance.now() + afterKillMs;
    await this.#signalAndWait(stubborn, 'SIGKILL', () => waitEnd);
  }

  /**
   * Gives the targets that outlived the wait. One that was seen gone is never signalled again: its id may be
   * somebody else's by then. The wait keeps the runtime alive, so that it cannot exit before its children.
   */
  async #signalAndWait(targets: number[], signal: NodeJS.Signals, until: () => number): Promise<number[]> {
    let living = targets.filter((target) => this.system.signal(target, signal));
    while (living.length > 0 && performance.now() < until()) {
      await sleep(pollMs);
      living = living.filter((target) => this.system.signal(target, 0));
    }
    return living;
  }

  async #reapOrphans({ pid, startedAt, endedAt, spareBrowsers }: EndedProcess): Promise<number> {
    const list = await listProcesses(this.system);
    const orphans = list
      .filter((entry) => entry.parent === pid && entry.pid !== pid)
      .filter(({ created = 0 }) => created >= startedAt - creationSlackMs && created <= endedAt + creationSlackMs);
    if (spareBrowsers) {
      await this.#taskkillEach(orphans.flatMap((orphan) => treeWithoutBrowsers(list, orphan.pid))).catch(() => {});
    } else {
      for (const orphan of orphans) await this.kill(orphan.pid, false).catch(() => {});
    }
    return orphans.length;
  }

  async #taskkillEach(pids: number[]): Promise<void> {
    if (pids.length > 0) await this.#taskkill(['/F', ...[...new Set(pids)].flatMap((pid) => ['/PID', String(pid)])]);
  }

  async #taskkill(args: string[]): Promise<void> {
    if ((await runSystemTool(this.system, 'taskkill', args)) === undefined) throw new Error('taskkill did not run.');
  }
}
