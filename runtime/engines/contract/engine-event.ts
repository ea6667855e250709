import { attempt } from '../../../common/attempt.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { UsageLimits } from '../../../common/records/account.ts';

interface PlanStep {
  text: string;
  status: 'pending' | 'active' | 'done';
}

export interface ToolStart {
  type: 'tool_start';
  callId: string;
  name: string;
  args: JsonObject;
  /** A built-in tool of the engine's agent; the runtime's own tools are journalled by their pipeline. */
  own: boolean;
  /** Of one of these, where that is known: what stands on the web, or nothing but that it worked. */
  shows?: 'outside' | 'theirs';
  title?: string;
  nested?: boolean;
  parent?: string;
  managed?: boolean;
}

export interface ToolEnd {
  type: 'tool_end';
  callId: string;
  ok: boolean;
  summary?: string;
  output?: string;
  /** Of a command that ran to its end. */
  exitCode?: number;
}

export interface UsageEvent {
  type: 'usage';
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens?: number;
  costUsd?: number;
  contextTokens?: number;
  modelCalls?: number;
}

/** What an engine reports while a run lasts. */
export type EngineEvent =
  | { type: 'text'; delta: string }
  | { type: 'reasoning'; delta: string; id?: string }
  | { type: 'reasoning_end'; id?: string; text?: string; signature?: string }
  // Text that is no part of the answer: the streamed one starts over. The turn runner finds out by itself what was
  // written beside a tool call, and says whether it stays.
  // `answered`: it was a whole answer, and the model has gone on.
  | { type: 'commentary'; text: string; stays?: 'always' | 'last'; answered?: boolean }
  // The text so far is a whole answer, which nothing takes back. The model writes on only when a line was steered in.
  | { type: 'answered' }
  // The text so far reached the runtime only as the model service's summary.
  | { type: 'narration' }
  | { type: 'plan'; steps: PlanStep[] }
  | ToolStart
  | ToolEnd
  | UsageEvent
  // All that the turn has used so far, told after each answer of the model: a crash must not lose it. Not by each engine
  // (`tellsSpent`).
  | { type: 'spent'; usage: TokenUsage }
  | { type: 'limits'; limits: UsageLimits }
  | { type: 'status'; note: string }
  | { type: 'session'; ref: string; generation: number }
  | { type: 'model'; model: string; effort: Effort }
  | { type: 'background'; id: string; running: boolean }
  | { type: 'compacted'; before?: number; after?: number; ms?: number };

/** A listener's failure never breaks a run. */
export function emitEvent(listener: { onEvent(event: EngineEvent): void }, event: EngineEvent): void {
  attempt(() => listener.onEvent(event));
}
