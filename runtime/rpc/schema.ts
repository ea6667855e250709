// Builders for a method's `params`. The schema is checked before the handler's readers and refuses in its own
// words, so a bound that a reader words better stays out of it.
import type { JsonSchema } from '../../common/fields/json-schema.ts';

type Properties = Record<string, JsonSchema>;

/** Parameters of a method that ignores further keys. `rpc.methods` shows and searches the description. */
export function takes(description: string, properties: Properties = {}, required?: string[]): JsonSchema {
  return { type: 'object', description, properties, required };
}

/** Parameters of a method that refuses further keys. */
export function takesOnly(description: string, properties: Properties = {}, required?: string[]): JsonSchema {
  return { ...takes(description, properties, required), additionalProperties: false };
}

/** For an optional parameter that may also be sent as null. */
export function nullable(schema: JsonSchema): JsonSchema {
  if (schema.enum) return { ...schema, enum: [...schema.enum, null] };
  return schema.type ? { ...schema, type: [schema.type, 'null' as const].flat() } : schema;
}

/** One parameter: `takes('Lists runs.', { id: is.id, limit: nullable(is.integer(1, 200)) }, ['id'])`. */
export const is = {
  id: { type: 'string', maxLength: 128 } satisfies JsonSchema,
  boolean: { type: 'boolean' } satisfies JsonSchema,
  anything: {} satisfies JsonSchema,
  text: (maxLength?: number): JsonSchema => ({ type: 'string', maxLength }),
  integer: (minimum?: number, maximum?: number): JsonSchema => ({ type: 'integer', minimum, maximum }),
  number: (minimum?: number, maximum?: number): JsonSchema => ({ type: 'number', minimum, maximum }),
  oneOf: (values: readonly string[]): JsonSchema => ({ type: 'string', enum: values }),
  list: (items?: JsonSchema, maxItems?: number): JsonSchema => ({ type: 'array', items, maxItems }),
  object: (properties?: Properties, required?: string[]): JsonSchema => ({ type: 'object', properties, required }),
};
