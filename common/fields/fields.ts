import { dropUndefined } from '../columns.ts';
import { type Field, nullable } from './field.ts';
import type { JsonSchema } from './json-schema.ts';
import { type Params, readParams } from './params.ts';

export type Fields = Record<string, Field<unknown, unknown>>;

/** A key whose value may be undefined may also be left out. */
type Loosened<T> = { [Key in keyof T as undefined extends T[Key] ? never : Key]: T[Key] } & {
  [Key in keyof T as undefined extends T[Key] ? Key : never]?: T[Key];
};

export type ReadOf<F extends Fields> = Loosened<{ [Key in keyof F]: ReturnType<F[Key]['read']> }>;
export type SentOf<F extends Fields> = Loosened<{
  [Key in keyof F]: F[Key] extends Field<unknown, infer Sent> ? Sent : never;
}>;

export function methodSchema(fields: Fields): JsonSchema {
  return objectSchema(fields, ({ shape }) => (shape.presence === 'maybe' ? nullable(shape.keywords) : shape.keywords));
}

export function toolSchema(fields: Fields): JsonSchema {
  return { ...objectSchema(fields, boundedSchema), additionalProperties: false };
}

export function boundedSchema({ shape }: Field<unknown, unknown>): JsonSchema {
  return { ...shape.bounds, ...shape.keywords };
}

function objectSchema(fields: Fields, schemaOf: (field: Field<unknown, unknown>) => JsonSchema): JsonSchema {
  const entries = Object.entries(fields);
  const properties = Object.fromEntries(entries.map(([key, field]) => [key, dropUndefined(schemaOf(field))]));
  const required = entries.flatMap(([key, { shape }]) => (shape.presence === 'required' ? key : []));
  return required.length > 0 ? { type: 'object', properties, required } : { type: 'object', properties };
}

const source = Symbol('source');

interface Source {
  sent: unknown;
  fields: Fields;
}

/**
 * The fields of `sent`, each read when it is asked for. So the order in which a handler takes them is the order of
 * their refusals, and it takes all it needs before its first effect.
 */
export function readFields<F extends Fields>(fields: F, sent: unknown): ReadOf<F> {
  const view = Object.defineProperty({}, source, { value: { sent, fields } satisfies Source });
  for (const [key, field] of Object.entries(fields)) {
    Object.defineProperty(view, key, { enumerable: true, get: () => field.read(readParams(sent), key) });
  }
  return view as ReadOf<F>;
}

/** The parameters behind the result of `readFields`, as they came. */
export function sentOf(params: object): Params {
  return readParams(sourceOf(params).sent);
}

/** The same fields over parameters of which some are replaced. */
export function withSent<Read extends object>(params: Read, changes: Params): Read {
  return readFields(sourceOf(params).fields, { ...sentOf(params), ...changes }) as Read;
}

function sourceOf(params: object): Source {
  return (params as { [source]: Source })[source];
}
