import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import type { ToolDefinition } from '../tool-definition.ts';

/** Arguments of our own tools that name PCs by their numbers. */
const ofOtherPcs = ['device', 'homes'];

/** A tool as a model is shown it: with what works on this PC, and without a choice of PCs where there is only one. */
export function toolSpec(services: Services, { name, description, onlyHere, inputSchema }: ToolDefinition): ToolSpec {
  return {
    name,
    description: [description, onlyHere?.(services)].filter(Boolean).join(' '),
    inputSchema: isAppTool(name) || services.pcs.linked().length > 0 ? inputSchema : forOnePc(inputSchema),
  };
}

function forOnePc(schema: JsonSchema): JsonSchema {
  const { items, properties } = schema;
  const kept = Object.entries(properties ?? {}).filter(([name]) => !ofOtherPcs.includes(name));
  return {
    ...schema,
    ...(items && { items: forOnePc(items) }),
    ...(properties && { properties: Object.fromEntries(kept.map(([name, inner]) => [name, forOnePc(inner)])) }),
  };
}

/** A tool of a connected app, as against one of ours such as `app.status`. */
export function isAppTool(name: string): boolean {
  return /^app\.[^.]+\./.test(name);
}
