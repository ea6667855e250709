import type { ClaudeOptions } from '../claude-cli.ts';
import { askClaude } from '../claude-cli.ts';

/** The runtime folds a context between turns, well below this. Within one turn only Claude Code can. */
const compactAtTokens = 400_000;

/** Keeps a long turn from filling a million-token window, where the installed version has a flag for it. */
export class ContextCeiling {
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
