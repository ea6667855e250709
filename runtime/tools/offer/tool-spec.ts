import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import type { ToolDefinition } from '../tool-definition.ts';

/** Arguments of our own tools that name PCs by their numbers. */
const ofOtherPcs = ['device', 'homes'];

/** A tool as a model is shown it: with what works on this PC, and without a choice of PCs where there is only one. */
export function toolSpec(services: Services, tool: ToolDefinition): ToolSpec {
  const { name, description, onlyHere, inputSchema, windowArgs = [] } = tool;
  const isAlone = !services.pcs.store.hasOtherPc();
  const idle = [...(isAlone ? ofOtherPcs : []), ...(isAlone && !services.host.sideBrowser ? windowArgs : [])];
  return {
    name,
    description: [description, onlyHere?.(services)].filter(Boolean).join(' '),
    inputSchema: isAppTool(name) ? inputSchema : withoutArgs(inputSchema, idle),
  };
}

function withoutArgs(schema: JsonSchema, idle: readonly string[]): JsonSchema {
  if (idle.length === 0) return schema;
  const { items, properties } = schema;
  const kept = Object.entries(properties ?? {}).filter(([name]) => !idle.includes(name));
  return {
    ...schema,
    ...(items && { items: withoutArgs(items, idle) }),
    ...(properties && {
      properties: Object.fromEntries(kept.map(([name, inner]) => [name, withoutArgs(inner, idle)])),
    }),
  };
}

/** A tool of a connected app, as against one of ours such as `app.status`. */
export function isAppTool(name: string): boolean {
  return /^app\.[^.]+\./.test(name);
}
