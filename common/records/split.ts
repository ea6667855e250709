import type { Origin } from '../origin.ts';
import { wordsWhere } from '../word-rules.ts';
import type { Run } from './run.ts';

// Split work: an agent cuts its job into parts, which run side by side as turns of the same agent.

interface GroupRules {
  /** Parts of it are still to come back. */
  isAtWork: boolean;
  /** There may be results that the agent has yet to take in. */
  bringsResults: boolean;
}

const groupStatuses = {
  pending: { isAtWork: true, bringsResults: false },
  running: { isAtWork: true, bringsResults: true },
  /** Every part has ended. */
  settled: { isAtWork: false, bringsResults: true },
  /** The agent has taken in all their results. */
  gathered: { isAtWork: false, bringsResults: false },
  stopped: { isAtWork: false, bringsResults: false },
} satisfies Record<string, GroupRules>;

export type SplitGroupStatus = keyof typeof groupStatuses;

/** Whether a part with each status has ended. */
const partStatuses = {
  pending: false,
  queued: false,
  running: false,
  done: true,
  failed: true,
  stopped: true,
  skipped: true,
};

export type SplitPartStatus = keyof typeof partStatuses;

export const workingGroupStatuses = wordsWhere(groupStatuses, (group) => group.isAtWork);
export const tellingGroupStatuses = wordsWhere(groupStatuses, (group) => group.bringsResults);
export const activeGroupStatuses = wordsWhere(groupStatuses, (group) => group.isAtWork || group.bringsResults);

export function hasEnded({ status }: { status: SplitPartStatus }): boolean {
  return partStatuses[status];
}

export function isAtWork({ status }: { status: SplitGroupStatus }): boolean {
  return groupStatuses[status].isAtWork;
}

export function bringsResults({ status }: { status: SplitGroupStatus }): boolean {
  return groupStatuses[status].bringsResults;
}

/** The engine session of the turn that split, as it stood when the group started. */
export interface ParentSession {
  engine: string;
  accountId?: string;
  ref: string;
  contextTokens?: number;
  /** The splitting run's turn in that session. */
  turn?: string;
  /** Only while that turn was still running. */
  model?: string;
}

/** What one call split the work into. */
export interface SplitGroup {
  id: string;
  agentId: string;
  /** The turn that split. */
  parentRunId: string;
  conversationId?: string;
  taskId?: string;
  origin?: Pick<Origin, 'source' | 'label'>;
  thread: string;
  modeKey?: string;
  cwd?: string;
  goal: string;
  /** The person asked for extra effort. */
  ultra: boolean;
  status: SplitGroupStatus;
  /** Counted when it is read. */
  parts: number;
  createdAt: number;
  startedAt?: number;
  endedAt?: number;
  gatheredAt?: number;
  parentSession?: ParentSession;
}

/** Which items of its origin's context a part starts without. */
export interface SplitPick {
  hide?: string[];
  hideBefore?: string;
  keep?: string[];
}

/** How the part's session was made. */
export interface SplitFork {
  how: 'fresh' | 'ledger' | 'native' | 'text';
  engine?: string;
  accountId?: string;
  parentRef?: string;
}

/** The branch of a part that works in a git worktree of its own. */
export interface SplitBranch {
  name?: string;
  /** What it changes, in a few words. */
  stat?: string;
  merged?: 'merged' | 'discarded' | 'conflict';
}

export interface SplitPart {
  id: string;
  groupId: string;
  agentId: string;
  /** Its number in the group, from 1. */
  idx: number;
  /** How many parts the group has; counted when it is read. */
  of: number;
  title: string;
  brief: string;
  returns?: string;
  /** `brief`: it knows only its brief. `fork`: it starts as its origin was when it split. */
  context: 'brief' | 'fork';
  /** "cheap", "strong", what its hardest step needs, or a model's id; absent for its origin's model. */
  model?: string;
  effort?: string;
  temperature?: number;
  chat?: string;
  /** The numbers of the parts that must be done before it starts. */
  after: number[];
  worktree: boolean;
  status: SplitPartStatus;
  /** Its starts, without those that were handed back. */
  attempts: number;
  /** Why it ended so; of a part that waits, why it waits. */
  error?: string;
  pick?: SplitPick;
  fork?: SplitFork;
  branch?: SplitBranch;
  createdAt: number;
  startedAt?: number;
  endedAt?: number;
  gatheredAt?: number;
}

export type PartRun = Pick<
  Run,
  | 'id'
  | 'model'
  | 'effort'
  | 'engine'
  | 'status'
  | 'costUsd'
  | 'notionalUsd'
  | 'costBasis'
  | 'summary'
  | 'error'
  | 'startedAt'
  | 'endedAt'
  | 'inputTokens'
  | 'outputTokens'
>;

export interface SplitPartView extends SplitPart {
  /** Its newest run, with the time and cost of them all (`wholeRun`). */
  run?: PartRun;
  runs: number;
}

/** A group with its parts, as pages, tools and listeners get it. */
export interface SplitGroupView extends SplitGroup {
  splits: SplitPartView[];
  /** Of all runs of all its parts. */
  costUsd?: number;
  notionalUsd?: number;
}
