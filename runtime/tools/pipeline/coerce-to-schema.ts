import { looseBoolean } from '../../../common/blocks/values/loose-values.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { meantWord } from '../../../common/text/usual-words.ts';
import { fitsSchema, schemaTypes } from '../schema-problems.ts';

const numericText = /^-?\d+(\.\d+)?$/;

/**
 * Mends what models often get slightly wrong, where only one thing can be meant: "5" for 5, "completed" for "done", a list or record
 * written as text, one thing where a list of them is taken, null for what is left out, "agent_id" or "id" for "agentId". Anything
 * else stays as it is.
 */
export function coerceToSchema(value: unknown, schema: JsonSchema): unknown {
  const alternatives = schema.anyOf ?? schema.oneOf;
  if (alternatives && !alternatives.some((alternative) => fitsSchema(value, alternative))) {
    for (const alternative of alternatives) {
      const coerced = coerceToSchema(value, alternative);
      if (fitsSchema(coerced, alternative)) return coerced;
    }
  }
  const { items, properties } = schema;
  if (typeof value === 'string') return coerceText(value, schema);
  if (isPlainObject(value) && items?.properties && schema.type === 'array') return coerceToSchema([value], schema);
  if (Array.isArray(value) && items) return value.map((item) => coerceToSchema(item, items));
  return isPlainObject(value) && properties ? coerceRecord(value, schema, properties) : value;
}

function coerceText(text: string, schema: JsonSchema): unknown {
  const types = schemaTypes(schema);
  if (types.includes('string') || types.length === 0) return choiceOf(text, schema);
  if (types.includes('array') || types.includes('object')) {
    const parsed = tryParseJson(text);
    if (typeof parsed === 'object' && parsed !== null) return coerceToSchema(parsed, schema);
    const held = text.trim() ? inItsPlace(text, schema) : undefined;
    if (held && fitsSchema(held, schema)) return held;
  }
  if ((types.includes('number') || types.includes('integer')) && numericText.test(text)) return Number(text);
  return types.includes('boolean') ? (looseBoolean(text) ?? text) : text;
}

function choiceOf(text: string, { enum: choices }: JsonSchema): string {
  if (!choices || choices.includes(text)) return text;
  return (
    meantWord(
      text,
      choices.filter((choice) => typeof choice === 'string'),
    ) ?? text
  );
}

/** As the one item of a list, or the one field that a record needs. */
function inItsPlace(text: string, { items, properties = {}, required = [] }: JsonSchema): unknown {
  if (items) return [coerceToSchema(text, items)];
  const [name, another] = required;
  return name && !another && properties[name] ? { [name]: text } : undefined;
}

function coerceRecord(given: JsonObject, schema: JsonSchema, properties: Record<string, JsonSchema>): JsonObject {
  const { required = [], additionalProperties } = schema;
  const isClosed = additionalProperties === false;
  const args: JsonObject = {};
  for (const [written, value] of Object.entries(given)) {
    const name = isClosed ? meantName(written, Object.keys(properties), { ...given, ...args }) : written;
    const rule = Object.hasOwn(properties, name) ? properties[name] : undefined;
    const coerced = rule ? coerceToSchema(value, rule) : value;
    const saysNothing = coerced === null || coerced === '';
    if (saysNothing && !required.includes(name) && (rule ? !fitsSchema(coerced, rule) : isClosed)) continue;
    args[name] = coerced;
  }
  return args;
}

/** The one property that isn't given yet whose name has these words at its beginning or end, or means the same. */
function meantName(written: string, names: readonly string[], given: JsonObject): string {
  if (names.includes(written)) return written;
  const said = wordsOf(written);
  const open = names.filter((name) => !Object.hasOwn(given, name));
  const same = open.find((name) => wordsOf(name) === said);
  if (same) return same;
  const [meant, another] = open.filter(
    (name) => wordsOf(name).startsWith(`${said} `) || wordsOf(name).endsWith(` ${said}`),
  );
  return (meant ? !another && meant : meantWord(written, open)) || written;
}

/** "agentId" and "agent_id" as "agent id". */
function wordsOf(name: string): string {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .toLowerCase();
}
