import { errorText, OstrelError } from '../../../common/errors.ts';
import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import type { SplitCore } from '../split-core.ts';

/** The worktrees of parts that have one: open from before the part's first start until its work is committed. */
export class PartFolders {
  readonly #folders = new Map<string, string>();
  /** By part, its agent. */
  readonly #opening = new Map<string, string>();
  readonly #closing = new Set<string>();

  constructor(private readonly core: SplitCore) {}

  get(splitId: string): string | undefined {
    return this.#folders.get(splitId);
  }

  isOpening(splitId: string): boolean {
    return this.#opening.has(splitId);
  }

  /** The part's work is being committed. */
  isClosing(splitId: string): boolean {
    return this.#closing.has(splitId);
  }

  openingOf(agentId: string): number {
    return [...this.#opening.values()].filter((id) => id === agentId).length;
  }

  /** Gives the part's branch, or why there is none. `full`: there is one as soon as another part's is closed. */
  async open(group: SplitGroup, part: SplitPart): Promise<{ branch: string } | { problem: string; full?: boolean }> {
    const { services, worktrees } = this.core;
    this.#opening.set(part.id, part.agentId);
    try {
      const problem = await worktrees.canIsolate(services, group.cwd ?? '');
      if (problem) return { problem };
      const { cwd, branch } = await worktrees.open(services, group, part);
      this.#folders.set(part.id, cwd);
      return { branch };
    } catch (error) {
      return { problem: errorText(error), full: error instanceof OstrelError && error.details?.full === true };
    } finally {
      this.#opening.delete(part.id);
    }
  }

  /** Gives what the part's branch changes, or why its work could not be committed. */
  async close(part: SplitPart): Promise<{ stat?: string; problem?: string }> {
    const { services, worktrees } = this.core;
    this.#closing.add(part.id);
    try {
      return await worktrees.finish(services, part);
    } catch (error) {
      const problem = errorText(error);
      services.log.warn('split worktree not finished', { splitId: part.id, error: problem });
      return { problem };
    } finally {
      this.#closing.delete(part.id);
      this.#folders.delete(part.id);
    }
  }
}
