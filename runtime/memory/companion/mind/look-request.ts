import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { SubconsciousHint } from '../hints.ts';
import type { WakeText } from '../look/wake-text.ts';

export interface LookRequest extends WakeText {
  agent: Agent;
  thread: string;
  /** Of a turn for colleagues: what they may not read is left out. */
  runId?: string;
  conversationId?: string;
  mode?: string;
  /** Something else fixes the turn's effort. */
  held?: boolean;
  /** The turn does not wait for the answer. */
  beside?: boolean;
  signal?: AbortSignal;
}

export interface ProposedEffort {
  effort: Effort;
  why: string;
}

export interface LookResult {
  effort?: ProposedEffort;
  hints: SubconsciousHint[];
  /** How many notes were written. */
  kept: number;
  /** How many notes and pointers claimed an approval that nobody gave. */
  dropped: number;
  by?: string;
  usage?: TokenUsage;
  /** The conversation was opened for this line. */
  fresh: boolean;
}
