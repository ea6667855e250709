import type { SplitGroup, SplitPart } from '../../common/records/split.ts';
import type { Services } from '../services.ts';

export type SplitMergeOutcome = { outcome: 'merged' | 'discarded' } | { outcome: 'conflict'; conflicts: string[] };

/** What split work asks of git: a worktree for each part that wants one, and its branch back into the origin's. */
export interface SplitWorktrees {
  /** Why parts of this folder can get no worktree; nothing when they can. */
  canIsolate(services: Services, cwd: string): Promise<string | undefined>;
  open(services: Services, group: SplitGroup, part: SplitPart): Promise<{ cwd: string; branch: string }>;
  /** Commits the part's work and closes its worktree. */
  finish(services: Services, part: SplitPart): Promise<{ stat?: string }>;
  merge(services: Services, part: SplitPart, action: 'merge' | 'discard', agentId: string): Promise<SplitMergeOutcome>;
  /** Closes the worktrees whose parts have ended. */
  sweep(services: Services): Promise<void>;
}
