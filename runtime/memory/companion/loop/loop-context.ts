import type { JsonObject } from '../../../../common/json.ts';
import { trimmed } from '../../../../common/json.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Services } from '../../../services.ts';
import type { SubconsciousTrace } from '../trace.ts';
import type { HitTable } from './hit-table.ts';

export interface LoopRequest {
  agent: Agent;
  thread: string;
  conversationId?: string;
  taskId?: string;
  mode?: string;
  /** What the agent asks. */
  task?: string;
  /** What happened before. */
  context?: string;
  maxSteps?: number;
  budgetMs?: number;
  stepMs?: number;
  signal?: AbortSignal;
}

export type LoopEnd = 'done' | 'steps' | 'budget' | 'failed' | 'no-model' | 'no-prompt';

export interface LoopResult {
  /** The calls that the agent is shown. */
  trace: SubconsciousTrace;
  answer: string;
  steps: number;
  end: LoopEnd;
  /** Input and output tokens of all its model calls. */
  used: number;
  cached: number;
}

export interface LoopStep {
  tool: string;
  /** As JSON. */
  args: string;
  output: string;
}

/** One run of the loop, as its tools see it. */
export interface LoopContext extends LoopRequest {
  services: Services;
  signal: AbortSignal;
  steps: LoopStep[];
  hits: HitTable;
  /** Notes for the agent. */
  told: string[];
  /** What a tool has refused once, and lets through the next time. */
  refusedOnce: Set<string>;
  used: number;
  cached: number;
  /** The last step prompt. */
  saw?: string;
  finish?: { answer?: string; show: string[]; note?: string };
}

/** Unlike an agent's tool it passes no pipeline: one that reads files has to ask the gate itself. */
export interface CompanionTool {
  name: string;
  /** The pattern of its arguments, as the model is shown it. */
  args: string;
  line: string;
  run(args: JsonObject, context: LoopContext): string | Promise<string>;
}

export const noToolCall = '(no tool call)';

/** A list of texts or one text, trimmed and without empty ones. */
export function textsOf(value: unknown): string[] {
  return [value].flat().map(trimmed).filter(Boolean);
}

export function positiveWhole(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : undefined;
}
