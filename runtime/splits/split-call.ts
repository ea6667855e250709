import type { Origin } from '../../common/origin.ts';
import type { SplitGroup } from '../../common/records/split.ts';
import type { SplitFacts } from '../../common/records/split-facts.ts';

/** The turn that splits. */
export interface SplitCaller {
  agentId: string;
  runId: string;
  /** For a part, the thread of its origin. */
  thread: string;
  modeKey?: string;
  conversationId?: string;
  taskId?: string;
  origin?: Origin;
  cwd?: string;
  /** When a part calls: the new parts join its group. */
  split?: SplitFacts;
}

/** `parts` is read and checked here. */
export interface SplitCall {
  goal?: unknown;
  parts?: unknown;
  wait?: boolean;
}

export type SplitTarget =
  { splitId: string } | { groupId: string } | { agentId?: string; conversationId?: string; taskId?: string };

export interface SplitWait {
  agentId: string;
  runId: string;
  splitIds: readonly string[];
  signal: AbortSignal;
  limit?: number;
}

export interface SplitQuery {
  agentId?: string;
  parentRunId?: string;
  groupId?: string;
  conversationId?: string;
  active?: boolean;
  limit?: number;
  skip?: number;
}

/** A group at work, in numbers. */
export interface ActiveGroup
  extends Pick<SplitGroup, 'id' | 'parentRunId' | 'goal' | 'thread' | 'conversationId' | 'parts'> {
  status: 'pending' | 'running';
  done: number;
  running: number;
  waiting: number;
  /** Ended, but not done. */
  ended: number;
}
