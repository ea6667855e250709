import { clamp } from '../../../common/clamp.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { schemaProblems } from '../schema-problems.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { coerceToSchema } from './coerce-to-schema.ts';

interface Checked {
  args: JsonObject;
  /** What became of those that say how much is to be read, and that the tool doesn't take so. */
  note: string;
}

export function checkArguments(tool: ToolDefinition, given: unknown): Checked {
  const { name, inputSchema } = tool;
  const coerced = coerceToSchema(withOwnId(tool, given ?? {}), inputSchema);
  const { args, note } = isPlainObject(coerced) ? withinBounds(tool, coerced) : { args: coerced, note: '' };
  const problems = schemaProblems(args, inputSchema);
  if (problems.length === 0 && isPlainObject(args)) return { args, note };
  throwBadRequest([`Invalid arguments for ${name}:`, ...problems.map((line) => `- ${line}`)].join('\n'));
}

/** `tasks.add` answers with a `taskId`, which `tasks.update` takes as its `id`; what `agents.update` takes is an `agentId`. */
function withOwnId({ name, inputSchema }: ToolDefinition, given: unknown): unknown {
  const ownId = `${name.replace(/s?\..*/, '')}Id`;
  const { properties = {} } = inputSchema;
  const [taken, other] = properties.id ? ['id', ownId] : [ownId, 'id'];
  if (!isPlainObject(given) || !properties[taken] || properties[other] || taken in given || !(other in given))
    return given;
  const { [other]: id, ...others } = given;
  return { ...others, [taken]: id };
}

/** A number or a yes that a reading tool doesn't take loses nothing, and its answer says where it goes on. */
function withinBounds({ name, category, inputSchema }: ToolDefinition, given: JsonObject): Checked {
  const { properties = {}, additionalProperties } = inputSchema;
  if (category !== 'read') return { args: given, note: '' };
  const args = { ...given };
  const notes: string[] = [];
  for (const [key, value] of Object.entries(given)) {
    const rule = Object.hasOwn(properties, key) ? properties[key] : undefined;
    if (!rule && additionalProperties === false && (typeof value === 'number' || typeof value === 'boolean')) {
      delete args[key];
      notes.push(`${key} was left out: ${name} takes ${Object.keys(properties).join(', ') || 'none'}.`);
    }
    if (!rule || typeof value !== 'number') continue;
    const within = clamp(value, rule.minimum ?? -Infinity, rule.maximum ?? Infinity);
    if (within !== value)
      notes.push(`${key} was taken as ${within}, the ${within < value ? 'most' : 'least'} that ${name} takes.`);
    args[key] = within;
  }
  return { args, note: notes.join(' ') };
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
