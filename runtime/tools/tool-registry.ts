import type { JsonObject } from '../../common/json.ts';
import type { ToolCaller } from './tool-context.ts';
import type { ToolDefinition } from './tool-definition.ts';
import type { ToolCallResult } from './tool-result.ts';

/** What the runtime needs of the tool registry so far. It is not built yet. */
export interface ToolRegistry {
  /** A tool of the same name is replaced. */
  register(tool: ToolDefinition): void;
  unregister(name: string): void;
  get(name: string): ToolDefinition | undefined;
  /** Journals the call and its result in the run. */
  call(name: string, args: JsonObject, caller: ToolCaller, callId: string): Promise<ToolCallResult>;
}
