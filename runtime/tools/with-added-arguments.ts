import type { JsonSchema } from '../../common/fields/json-schema.ts';
import type { ToolDefinition } from './tool-definition.ts';
import { waitForSchema } from './waits/wait-for.ts';

const toolName = /^[a-z][a-z0-9_.-]{0,63}$/;

const deviceSchema: JsonSchema = {
  type: 'integer',
  minimum: 1,
  description: "A PC's number (legend, devices.list); default the PC I work on.",
};

/** The tool as the registry keeps it: checked, and with the arguments that the pipeline reads for it. */
export function withAddedArguments(tool: ToolDefinition): ToolDefinition {
  const { name, remote, waitsOn, needs, inputSchema } = tool;
  if (!toolName.test(name)) throw new Error(`Invalid tool name: ${name}`);
  if (waitsOn && inputSchema.properties?.waitFor) throw new Error(`Tool ${name}: waitFor is added by the registry.`);
  if (waitsOn && !needs) throw new Error(`Tool ${name}: a tool with waitsOn must declare its needs.`);
  if (!remote && !waitsOn) return tool;
  const added = { ...(remote && { device: deviceSchema }), ...(waitsOn && { waitFor: waitForSchema }) };
  return { ...tool, inputSchema: { ...inputSchema, properties: { ...inputSchema.properties, ...added } } };
}
