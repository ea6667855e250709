import type { Origin } from '../origin.ts';
import type { ParentSession, SplitPart } from './split.ts';

/** What the turn of a part knows of its split. */
export interface SplitFacts extends Pick<SplitPart, 'groupId' | 'idx' | 'of' | 'title' | 'context'> {
  splitId: string;
  parentRunId: string;
  /** The thread whose context the part may begin with: that of the turn that split. */
  parentThread: string;
  parentConversationId?: string;
  parentTaskId?: string;
  modeKey?: string;
  /** The part's worktree, else the folder its origin worked in. */
  cwd?: string;
  /** `cwd` is the part's own worktree: relative paths start there, not in the workspace. */
  worktree?: boolean;
  model?: SplitPart['model'];
  effort?: string;
  temperature?: number;
  chat?: string;
  pick?: SplitPart['pick'];
  parentSession?: ParentSession;
  origin?: Origin;
}

/** How a run of a part ended. */
export interface PartRunEnd {
  runId: string;
  status: 'done' | 'failed' | 'stopped';
  /** Another attempt may follow. */
  retryable?: boolean;
  /** No account can run it now: it waits for one, and the attempt does not count. */
  wait?: boolean;
  /** The app cut it off: the attempt does not count. */
  requeue?: boolean;
  error?: string;
}

export interface PartNote {
  text: string;
  at: number;
}
