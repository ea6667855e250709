import { throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { schemaProblems } from '../schema-problems.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { coerceToSchema } from './coerce-to-schema.ts';

export function checkArguments({ name, inputSchema }: ToolDefinition, given: unknown): JsonObject {
  const args = coerceToSchema(given ?? {}, inputSchema);
  const problems = schemaProblems(args, inputSchema);
  if (problems.length === 0 && isPlainObject(args)) return args;
  throwBadRequest([`Invalid arguments for ${name}:`, ...problems.map((line) => `- ${line}`)].join('\n'));
}
