import type { JsonSchema } from '../../common/fields/json-schema.ts';
import type { JsonObject } from '../../common/json.ts';
import type { ToolDefinition } from '../../runtime/tools/tool-definition.ts';

/** Those that a call needs, then each of the others with them. `ids` has what arguments name that begin so. */
export function argumentsFor(
  { inputSchema }: Pick<ToolDefinition, 'inputSchema'>,
  ids: Record<string, string>,
): JsonObject[] {
  const { properties = {}, required = [] } = inputSchema;
  const value = (name: string, schema: JsonSchema): unknown => {
    const { enum: choices, anyOf, type, items, minItems = 1, minimum = 1, minLength = 1 } = schema;
    if (choices) return choices[0];
    if (anyOf) return value(name, anyOf[0] ?? {});
    switch ([type].flat()[0]) {
      case 'array':
        return Array.from({ length: minItems || 1 }, (_, at) => (at ? `other ${at}` : value(name, items ?? {})));
      case 'object':
        return argumentsFor({ inputSchema: schema }, ids)[0];
      case 'integer':
      case 'number':
        return minimum;
      case 'boolean':
        return true;
    }
    const known = Object.keys(ids).find((key) => name.toLowerCase().startsWith(key));
    return (known && ids[known]) || 'divorce'.padEnd(minLength, '.');
  };
  const needed = Object.fromEntries(required.map((name) => [name, value(name, properties[name] ?? {})]));
  const others = Object.entries(properties).filter(([name]) => !required.includes(name) && !added.includes(name));
  return [needed, ...others.map(([name, schema]) => ({ ...needed, [name]: value(name, schema) }))];
}

/** By the pipeline: they lead to other PCs, or wait. */
const added = ['device', 'waitFor', 'company'];
