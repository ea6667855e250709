import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import { fitsSchema, schemaTypes } from '../schema-problems.ts';

const numericText = /^-?\d+(\.\d+)?$/;

/**
 * Mends what models often get slightly wrong: "5" for 5, "Done" for "done", a list or record written as text, and one record where a
 * list of them is taken. Anything else stays as it is.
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
  if (typeof value === 'string') {
    const types = schemaTypes(schema);
    const isText = types.includes('string') || !types.some((type) => type === 'array' || type === 'object');
    const parsed = isText ? undefined : tryParseJson(value);
    return typeof parsed === 'object' && parsed !== null ? coerceToSchema(parsed, schema) : coerceText(value, schema);
  }
  if (isPlainObject(value) && items?.properties && schema.type === 'array') return coerceToSchema([value], schema);
  if (Array.isArray(value) && items) return value.map((item) => coerceToSchema(item, items));
  if (!isPlainObject(value) || !properties) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => {
      const rule = Object.hasOwn(properties, key) ? properties[key] : undefined;
      return [key, rule ? coerceToSchema(member, rule) : member];
    }),
  );
}

function coerceText(text: string, schema: JsonSchema): unknown {
  const types = schemaTypes(schema);
  const wantsNumber = !types.includes('string') && (types.includes('number') || types.includes('integer'));
  if (wantsNumber && numericText.test(text)) return Number(text);
  if (!schema.enum || schema.enum.includes(text)) return text;
  return (
    schema.enum.find((choice) => typeof choice === 'string' && choice.toLowerCase() === text.toLowerCase()) ?? text
  );
}
