import { minuteMs } from '../../../../common/time/durations.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import type { Launch } from '../claude-process.ts';
import { spawnClaude } from '../claude-process.ts';
import { KeptProcess } from './kept-process.ts';

const roomLimit = 4;

/** The kept processes, by the ref of their session. */
export class KeptProcesses {
  readonly #processes = new Map<string, KeptProcess>();

  constructor(private readonly options: Pick<ClaudeOptions, 'supervisor' | 'clock'>) {}

  get(ref: string): KeptProcess | undefined {
    const kept = this.#processes.get(ref);
    return kept?.dead ? undefined : kept;
  }

  start(ref: string, accountId: string, launch: Launch, read: () => void): void {
    const { supervisor, clock } = this.options;
    this.#makeRoom();
    const lease = spawnClaude(supervisor, `claude:kept:${ref}`, launch);
    this.#processes.set(ref, new KeptProcess(accountId, lease, clock, read));
  }

  closeAll(accountId?: string): void {
    for (const kept of this.#live()) if (kept.accountId === (accountId ?? kept.accountId)) kept.close();
  }

  closeIdle(ms = minuteMs): number {
    const idle = this.#live().filter(({ busy, usedAt }) => !busy && this.options.clock.now() - usedAt >= ms);
    for (const kept of idle) kept.close();
    return idle.length;
  }

  /** While all are busy, there may be more than the limit. */
  #makeRoom(): void {
    const live = this.#live();
    const idle = live.filter(({ busy }) => !busy).sort((a, b) => a.usedAt - b.usedAt);
    for (const kept of idle.slice(0, Math.max(0, live.length - roomLimit + 1))) kept.close();
  }

  #live(): KeptProcess[] {
    for (const [ref, { dead }] of this.#processes) if (dead) this.#processes.delete(ref);
    return [...this.#processes.values()];
  }
}
