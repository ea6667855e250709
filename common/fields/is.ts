import type { JsonObject } from '../json.ts';
import { Field } from './field.ts';
import { boundedSchema, type Fields, type ReadOf, type SentOf, toolSchema } from './fields.ts';
import type { JsonSchema } from './json-schema.ts';
import {
  type Params,
  readBoolean,
  readEnum,
  readFileId,
  readId,
  readIdList,
  readList,
  readMemberIds,
  readNumber,
  readObject,
  readString,
  readStringList,
  rejectUnknownParams,
  type StringOptions,
} from './params.ts';

interface TextOptions {
  allowEmpty?: boolean;
}

function field<Read, Sent = Read>(
  keywords: JsonSchema,
  read: (params: Params, key: string) => Read,
  bounds?: JsonSchema,
): Field<Read, Sent> {
  return new Field({ keywords, bounds, presence: 'required' }, read);
}

const string = (options: StringOptions) =>
  field({ type: 'string' }, (params, key) => readString(params, key, options), { maxLength: options.max });

const strings: JsonSchema = { type: 'array', items: { type: 'string' } };

/** The kinds of fields: `{ id: is.id, limit: is.integer(1, 200).maybe() }`. */
export const is = {
  /** A kind of one's own, from its schema and its reader. */
  field,

  id: field({ type: 'string', maxLength: 128 }, readId),
  /** Whom a method is about, or by whom it picks. Agents and scripts may say a name, which becomes the id. */
  agentId: new Field({ keywords: { type: 'string', maxLength: 128 }, presence: 'required', whose: 'an agent' }, readId),
  /** The same where it may also be a person. */
  memberId: new Field({ keywords: { type: 'string', maxLength: 128 }, presence: 'required', whose: 'anybody' }, readId),
  fileId: field({ type: 'string' }, readFileId),
  boolean: field({ type: 'boolean' }, readBoolean),

  /** For a method: one line that is not blank, unless the options say otherwise. */
  text: (max?: number, options?: TextOptions) => string({ ...options, max }),
  /** With line breaks: what somebody writes to agents. What they write in one line is `is.text(…).words()`. */
  words: (max?: number, options?: TextOptions) => string({ ...options, max, multiline: true }).words(),
  /** With line breaks, and taken as it is: a key, a file, what an agent itself writes. */
  lines: (max?: number, options?: TextOptions) => string({ ...options, max, multiline: true }),

  integer: (minimum?: number, maximum?: number) =>
    field({ type: 'integer' }, (params, key) => readNumber(params, key, { min: minimum, max: maximum }), {
      minimum,
      maximum,
    }),

  number: (minimum?: number, maximum?: number) =>
    field(
      { type: 'number' },
      (params, key) => readNumber(params, key, { integer: false, min: minimum, max: maximum }),
      { minimum, maximum },
    ),

  oneOf: <const Value extends string>(values: readonly Value[]) =>
    field({ type: 'string', enum: values }, (params, key) => readEnum(params, key, values)),

  /** Repeated ids count once. */
  ids: (maxItems?: number) =>
    field<string[], readonly string[]>(strings, (params, key) => readIdList(params, key, maxItems), { maxItems }),

  /** Like `ids`, with those of outside members. */
  memberIds: (maxItems?: number) =>
    field<string[], readonly string[]>(strings, (params, key) => readMemberIds(params, key, maxItems), { maxItems }),

  texts: (maxItems?: number, max?: number) =>
    field<string[], readonly string[]>(strings, (params, key) => readStringList(params, key, { maxItems, max }), {
      maxItems,
    }),

  list: <Read, Sent>(item: Field<Read, Sent>, maxItems?: number) =>
    field<Read[], readonly Sent[]>(
      { type: 'array' },
      (params, key) => readList(params, key, maxItems).map((entry) => item.read({ [key]: entry }, key)),
      { items: boundedSchema(item), maxItems },
    ),

  /** An object of these fields and no others. What is not sent is not in the result, so it serves as a patch. */
  record: <F extends Fields>(fields: F) =>
    field<ReadOf<F>, SentOf<F>>(
      { type: 'object' },
      (params, key) => readRecord(fields, readObject(params, key), key),
      toolSchema(fields),
    ),

  /** An object that its taker checks; `Sent` is what callers should send. */
  object: <Sent extends object = JsonObject>() => field<JsonObject, Sent>({ type: 'object' }, readObject),

  /** Any value or none, which its taker checks. */
  anything: <Sent = unknown>() => field<unknown, Sent | undefined>({}, (params, key) => params[key]).unlisted(),
};

export function readRecord<F extends Fields>(fields: F, sent: Params, name: string): ReadOf<F> {
  rejectUnknownParams(sent, Object.keys(fields), name);
  const wanted = Object.entries(fields).filter(([key, { shape }]) => key in sent || shape.presence === 'required');
  return Object.fromEntries(wanted.map(([key, { read }]) => [key, read(sent, key)])) as ReadOf<F>;
}
