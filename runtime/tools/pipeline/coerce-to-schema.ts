import { looseBoolean } from '../../../common/blocks/values/loose-values.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { meantWord } from '../../../common/text/usual-words.ts';
import { fitsSchema, schemaTypes } from '../schema-problems.ts';

/** "1.900" is nearly two for some, and nearly two thousand for others. */
const numericText = /^(?!-?[1-9]\d{0,2}\.\d{3}$)-?\d+(\.\d+)?$/;

/** Names of arguments that mean the same. */
const namesAlike = [
  ['kind', 'type'],
  ['text', 'message', 'body', 'content'],
  ['path', 'file', 'filename'],
  ['query', 'search'],
  ['url', 'link', 'website'],
];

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
    const { items } = schema;
    const maybeSeveral = items && (items.properties ? /\n/ : /[,\n]/).test(text.trim());
    const held = text.trim() && !maybeSeveral ? inItsPlace(text, schema) : undefined;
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

/**
 * As the one item of a list, the first field of a record that needs no other, or how often something repeats. Of a change
 * `{ old, new }`, nobody knows whether a text is to stand beside the old one or in its place.
 */
function inItsPlace(text: string, { items, properties = {}, required = [] }: JsonSchema): unknown {
  if (items) return [coerceToSchema(text, items)];
  if (properties.every && required.length === 0) return { every: text };
  const [first] = Object.keys(properties);
  return first && required.length === 1 && required[0] === first ? { [first]: text } : undefined;
}

function coerceRecord(given: JsonObject, schema: JsonSchema, properties: Record<string, JsonSchema>): JsonObject {
  const { required = [], additionalProperties } = schema;
  const isClosed = additionalProperties === false;
  const args: JsonObject = {};
  for (const [written, value] of Object.entries(given)) {
    const name = isClosed ? meantName(written, value, properties, { ...given, ...args }) : written;
    const rule = Object.hasOwn(properties, name) ? properties[name] : undefined;
    const coerced = rule ? coerceToSchema(value, rule) : value;
    const saysNothing = coerced === null || coerced === '';
    if (saysNothing && !required.includes(name) && (rule ? !fitsSchema(coerced, rule) : isClosed)) continue;
    args[name] = coerced;
  }
  return args;
}

/**
 * The one property that isn't given yet, can hold the value, and is spelled otherwise, is called without its "Id", or means the
 * same. What only resembles it may be another wish: "when" is no "doneWhen", and "all" no "allDay".
 */
function meantName(written: string, value: unknown, properties: Record<string, JsonSchema>, given: JsonObject): string {
  if (Object.hasOwn(properties, written)) return written;
  const said = wordsOf(written);
  const open = Object.keys(properties).filter((name) => !Object.hasOwn(given, name));
  const same = open.find((name) => wordsOf(name) === said);
  if (same) return same;
  const [meant, another] = open.filter((name) => {
    const rule = properties[name];
    return rule && isAlike(said, wordsOf(name)) && fitsSchema(coerceToSchema(value, rule), rule);
  });
  return meant && !another ? meant : written;
}

function isAlike(said: string, name: string): boolean {
  if (said === 'id') return name.endsWith(' id');
  const withoutId = (words: string) => words.replace(/ ids?$/, '');
  return withoutId(said) === withoutId(name) || namesAlike.some((row) => row.includes(said) && row.includes(name));
}

/** "agentId" and "agent_id" as "agent id". */
function wordsOf(name: string): string {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .toLowerCase();
}
