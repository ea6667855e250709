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

export function refuseUnheeded({ beside = {} }: ToolDefinition, args: JsonObject): void {
  const said = Object.keys(args).filter((name) => isSaid(args[name]));
  for (const name of said) {
    const heeded = beside[name];
    if (!heeded) continue;
    const others = said.filter((other) => other !== name);
    const unheeded = others.filter((other) =>
      'only' in heeded ? !heeded.only.includes(other) : heeded.not.includes(other),
    );
    if (unheeded.length > 0) throwBadRequest(`With ${name} I leave out ${unheeded.join(', ')}: ${heeded.why}.`);
  }
}

/** Models also send what says nothing, such as "" or an empty list. */
function isSaid(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() !== '';
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}
