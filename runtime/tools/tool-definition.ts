import type { JsonSchema } from '../../common/fields/json-schema.ts';
import type { JsonObject } from '../../common/json.ts';
import type { ToolContext } from './tool-registry.ts';
import type { ToolCallResult } from './tool-result.ts';

/** A tool for agents. Its arguments have passed `inputSchema` before `describe` or `run` sees them. */
export interface ToolDefinition {
  name: string;
  description: string;
  inputSchema: JsonSchema;
  category: string;
  /** What the security gate is asked before it runs. */
  needs: { gate?: string };
  describe(args: JsonObject, context: ToolContext): { summary: string; reversible: boolean; external: boolean };
  run(args: JsonObject, context: ToolContext): ToolCallResult | Promise<ToolCallResult>;
}
