import type { Account } from '../../../common/records/account.ts';
import { askClaude, type ClaudeOptions } from './claude-cli.ts';
import { KeptProcesses } from './kept/kept-processes.ts';
import { ClaudeSessions } from './sessions/claude-sessions.ts';
import { ClaudeTurnRunner } from './turn/turn-runner.ts';

/** The runtime folds a context between turns, well below this. Within one turn only Claude Code can. */
const compactAtTokens = 400_000;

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

/** Keeps a long turn from filling a million-token window, where the installed version has a flag for it. */
class ContextCeiling {
  args: string[] = [];
  #version?: string;

  constructor(private readonly options: ClaudeOptions) {}

  /** For later turns. An unknown flag would end every turn, so none is passed before this version's help is read. */
  async learn(version: string | undefined): Promise<void> {
    if (!version || version === this.#version) return;
    [this.#version, this.args] = [version, []];
    const help = await askClaude(this.options, 'help').catch(() => undefined);
    if (version === this.#version && help?.includes('--autocompact <'))
      this.args = ['--autocompact', `${compactAtTokens}`];
  }
}
