import type { JsonSchema, JsonType } from '../../common/fields/json-schema.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';

const maxProblems = 8;

/** Where a value stands: its path from the top (empty there) and what a text calls it. */
interface Place {
  path: string;
  name: string;
}

/** The first problems of a value as "<path>: <text>" lines. `subject` names the whole value: "the tool takes a, b". */
export function schemaProblems(value: unknown, schema: JsonSchema, subject = 'the tool'): string[] {
  const lines: string[] = [];
  for (const line of problemsOf(value ?? {}, schema, { path: '', name: subject })) {
    if (lines.push(line) === maxProblems) break;
  }
  return lines;
}

export function fitsSchema(value: unknown, schema: JsonSchema): boolean {
  return problemsOf(value, schema, { path: '', name: '' }).next().done === true;
}

export function schemaTypes({ type = [] }: JsonSchema): readonly JsonType[] {
  return typeof type === 'string' ? [type] : type;
}

/** "a, b or c" */
export function orList(texts: readonly string[]): string {
  const distinct = [...new Set(texts)];
  const last = distinct.pop() ?? 'another shape';
  return distinct.length > 0 ? `${distinct.join(', ')} or ${last}` : last;
}

function* problemsOf(value: unknown, schema: JsonSchema, place: Place): Generator<string> {
  if (value === null && schema.enum?.includes(null)) return;
  const text =
    typeProblem(value, schema, place.path !== '') ?? choiceProblem(value, schema) ?? boundProblem(value, schema);
  if (text) {
    yield `${place.path || 'arguments'}: ${text}`;
    return;
  }
  const alternatives = schema.anyOf ?? schema.oneOf;
  if (alternatives) yield* alternativeProblems(value, alternatives, place);
  if (isPlainObject(value)) yield* objectProblems(value, schema, place);
  if (Array.isArray(value) && schema.items) {
    for (const [index, item] of value.entries()) {
      yield* problemsOf(item, schema.items, { path: `${place.path}[${index}]`, name: `${place.name}[${index}]` });
    }
  }
}

function* objectProblems(value: JsonObject, schema: JsonSchema, place: Place): Generator<string> {
  const { required = [], properties = {}, additionalProperties: further } = schema;
  const pathOf = (key: string) => (place.path ? `${place.path}.${key}` : key);
  for (const key of required) if (value[key] === undefined) yield `${pathOf(key)}: required`;
  for (const [key, member] of Object.entries(value)) {
    if (member === undefined) continue;
    const rule = Object.hasOwn(properties, key) ? properties[key] : further;
    if (rule === false) {
      yield `${pathOf(key)}: unknown property – ${place.name} takes ${Object.keys(properties).join(', ') || 'none'}`;
    } else if (typeof rule === 'object') {
      yield* problemsOf(member, rule, { path: pathOf(key), name: key });
    }
  }
}

/** When no alternative fits, the first one of the value's own type says best what is wrong. */
function* alternativeProblems(value: unknown, alternatives: readonly JsonSchema[], place: Place): Generator<string> {
  if (alternatives.some((alternative) => fitsSchema(value, alternative))) return;
  const nearest = alternatives.find((alternative) => !typeProblem(value, alternative));
  yield* problemsOf(value, nearest ?? { type: alternatives.flatMap(({ type }) => type ?? []) }, place);
}

function typeProblem(value: unknown, schema: JsonSchema, isPart = false): string | undefined {
  if (schema.type === undefined) return undefined;
  const allowed = schemaTypes(schema);
  const found = jsonTypeOf(value);
  if (allowed.some((name) => name === found || (name === 'number' && found === 'integer'))) return undefined;
  return `expected ${orList(allowed)}, got ${found}${isPart ? fieldsText(schema) : ''}`;
}

/** What to send in place of one text. */
function fieldsText({ properties, items }: JsonSchema): string {
  const fields = Object.entries(properties ?? items?.properties ?? {});
  const texts = fields.map(([key, { description }]) => (description ? `${key} (${description})` : key));
  return texts.length > 0 ? `. ${properties ? 'It' : 'Each item'} has ${texts.join(', ')}` : '';
}

function jsonTypeOf(value: unknown): string {
  if (value === null) return 'null';
  if (Array.isArray(value)) return 'array';
  return Number.isInteger(value) ? 'integer' : typeof value;
}

function choiceProblem(value: unknown, schema: JsonSchema): string | undefined {
  const choices = schema.const === undefined ? schema.enum : [schema.const];
  if (!choices || choices.includes(value)) return undefined;
  return `must be one of ${choices.map((choice) => JSON.stringify(choice)).join(', ')}`;
}

function boundProblem(value: unknown, schema: JsonSchema): string | undefined {
  if (typeof value === 'string') {
    if (value.length < (schema.minLength ?? 0)) return `too short (min ${schema.minLength})`;
    if (value.length > (schema.maxLength ?? Infinity)) return `too long (max ${schema.maxLength})`;
  } else if (typeof value === 'number') {
    if (value < (schema.minimum ?? -Infinity)) return `must be >= ${schema.minimum}`;
    if (value > (schema.maximum ?? Infinity)) return `must be <= ${schema.maximum}`;
  } else if (Array.isArray(value)) {
    if (value.length < (schema.minItems ?? 0)) return `needs at least ${schema.minItems} items`;
    if (value.length > (schema.maxItems ?? Infinity)) return `at most ${schema.maxItems} items`;
  }
  return undefined;
}
