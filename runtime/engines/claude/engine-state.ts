import type { Account } from '../../../common/records/account.ts';
import type { ClaudeOptions } from './claude-cli.ts';
import { KeptProcesses } from './kept/kept-processes.ts';
import { ClaudeSessions } from './sessions/claude-sessions.ts';
import { ContextCeiling } from './turn/context-ceiling.ts';
import { ClaudeTurnRunner } from './turn/turn-runner.ts';

/** What normal and kept turns share. */
export class ClaudeState {
  readonly sessions: ClaudeSessions;
  readonly turns: ClaudeTurnRunner;
  readonly kept: KeptProcesses;
  readonly ceiling: ContextCeiling;
  /** The models without effort levels. */
  readonly noEffort = new Set<string>();
  /** By account: the deletion of its histories, which its new processes wait for. It never fails. */
  readonly purging = new Map<string, Promise<unknown>>();
  readonly #windows = new Map<string, Map<string, number>>();

  constructor(readonly options: ClaudeOptions) {
    this.sessions = new ClaudeSessions(options);
    this.turns = new ClaudeTurnRunner(options);
    this.kept = new KeptProcesses(options);
    this.ceiling = new ContextCeiling(options);
  }

  /** By model: the context sizes that the account's turns have reported. */
  windows({ id }: Account): ReadonlyMap<string, number> {
    return this.#windows.get(id) ?? new Map();
  }

  rememberWindows(account: Account, windows: ReadonlyMap<string, number>): void {
    this.#windows.set(account.id, new Map([...this.windows(account), ...windows]));
  }
}
