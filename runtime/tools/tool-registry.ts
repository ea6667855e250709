import type { JsonObject } from '../../common/json.ts';
import type { Origin } from '../../common/origin.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { ToolDefinition } from './tool-definition.ts';
import type { ToolCallResult } from './tool-result.ts';

/** The turn a tool is called from. */
export interface ToolContext {
  agent: Agent;
  runId: string;
  conversationId?: string;
  taskId?: string;
  origin?: Origin;
  signal: AbortSignal;
  status(text: string): void;
}

/** What the runtime needs of the tool registry so far. It is not built yet. */
export interface ToolRegistry {
  /** A tool of the same name is replaced. */
  register(tool: ToolDefinition): void;
  get(name: string): { category: string } | undefined;
  /** Journals the call and its result in the run. */
  call(name: string, args: JsonObject, context: ToolContext, callId: string): Promise<ToolCallResult>;
}
