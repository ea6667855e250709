import { clamp } from '../../../common/clamp.ts';
import { asNumber } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { WordsBound } from '../helper-calls/bound-words.ts';

/** The option that is always there: no other fits. */
export const noneOption = 'none';

/** Below this confidence a pick counts as unsure. */
export const sureFrom = 0.55;

/** What one backend gets of a request without a deadline. */
export const backendTimeoutMs = 30 * secondMs;

export interface DecisionRequest extends DecisionQuestion {
  /** Where the words that it carries may go. */
  bound: WordsBound;
}

export interface DecisionQuestion {
  type: 'choice' | 'predicate' | 'score';
  /** Names the caller's use, for the log and for the choice of backend. */
  purpose: string;
  question: string;
  /** Of a choice. */
  options?: string[];
  context?: string;
  contextChars?: number;
  /** Further rules, for a backend that is a chat model. */
  instructions?: string;
  /** Asks for the reason of a choice and for the second best. */
  explain?: boolean;
  /** Ids of stored files. */
  files?: string[];
  timeoutMs?: number;
  signal?: AbortSignal;
}

type DecisionOutcome = 'choice' | 'none_fit' | 'unsure';

export interface Decision {
  /** One of the options, as the caller wrote it. */
  choice?: string;
  value?: boolean;
  /** From 0 to 1. */
  score?: number;
  confidence: number;
  /** Who answered; else "none", "timeout" or "stopped". */
  by: string;
  outcome?: DecisionOutcome;
  /** No option fits, and the caller had not offered "none" itself. */
  none?: boolean;
  reason?: string;
  second?: { choice: string; reason?: string };
}

/** What a backend said, before it is checked. */
export type RawDecision = { by: string } & {
  [Field in 'choice' | 'value' | 'score' | 'confidence' | 'reason' | 'second']?: unknown;
};

export interface DecisionBackend {
  readonly id: string;
  available(request?: DecisionRequest): boolean;
  /** Throwing hands the question on to the next backend. */
  decide(request: DecisionRequest, signal: AbortSignal): Promise<RawDecision>;
}

export function decisionOutcome({ outcome, choice, confidence }: Decision): DecisionOutcome {
  return outcome ?? (choice !== undefined && confidence >= sureFrom ? 'choice' : 'unsure');
}

/** What is no finite number counts as 0. */
export function zeroToOne(value: unknown): number {
  return clamp(asNumber(value) ?? 0, 0, 1);
}

export function isSameOption(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}
