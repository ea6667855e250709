import type { Effort } from '../../common/models/effort-levels.ts';
import type { Origin } from '../../common/origin.ts';
import type {
  SplitBranch,
  SplitFork,
  SplitGroup,
  SplitGroupView,
  SplitPart,
  SplitPartView,
} from '../../common/records/split.ts';
import type { PartNote, PartRunEnd, SplitFacts } from './split-facts.ts';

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
}

/** A group at work, in numbers. */
export interface ActiveGroup extends Pick<SplitGroup, 'id' | 'goal' | 'thread' | 'conversationId' | 'parts'> {
  status: 'pending' | 'running';
  done: number;
  running: number;
  waiting: number;
  /** Ended, but not done. */
  ended: number;
}

export interface SplitService {
  create(caller: SplitCaller, call: SplitCall): SplitGroupView;
  waitFor(wait: SplitWait): Promise<{ ended: 'parts' | 'early' | 'stopped'; text: string }>;
  waitingForSplit(splitId: string): boolean;
  endWait(runId: string): void;
  tellWaiting(splitId: string, text: string): boolean;
  afterParentTurn(runId: string, how: 'done' | 'stopped' | 'failed'): void;
  onSplitRunEnd(splitId: string, end: PartRunEnd): void;
  turnFor(splitId: string): SplitFacts | undefined;
  inputFor(splitId: string): PartNote[];
  noteFor(splitId: string, text: string): boolean;
  tune(
    splitId: string,
    changes: { model?: string; effort?: Effort | ''; temperature?: number | null },
  ): SplitPart | undefined;
  pendingResults(agentId: string, thread: string): { splitIds: string[]; text: string } | undefined;
  markGathered(runId: string, splitIds: readonly string[]): void;
  results(agentId: string, which: { groupId?: string; idx?: number; thread?: string; runId?: string }): string;
  /** `by`: an agent's id, or the person's. Gives the number of parts it stopped. */
  stop(target: SplitTarget, by: string): number;
  list(query: SplitQuery): SplitGroupView[];
  activeOn(agentId: string, thread: string, limit?: number): ActiveGroup[];
  /** The group of a part, without its parts. */
  groupOf(splitId: string): SplitGroup | undefined;
  get(splitId: string): { split: SplitPartView; group: SplitGroupView } | undefined;
  markBranch(splitId: string, branch: SplitBranch): void;
  markFork(splitId: string, fork: SplitFork): void;
  pump(): void;
}
