import { isGiven } from '../json.ts';
import type { JsonSchema } from './json-schema.ts';
import type { Params } from './params.ts';

interface FieldShape {
  /** What every schema says of the field. */
  keywords: JsonSchema;
  /** What a tool's schema says besides. A method leaves it to the reader, which words its refusals better. */
  bounds?: JsonSchema;
  /** "maybe": a method also takes null for it. */
  presence: 'required' | 'optional' | 'maybe';
  /** See `Field.words`. */
  isWords?: true;
  /** Whose name may stand for the id: see `is.agentId` and `is.memberId`. */
  whose?: 'an agent' | 'anybody';
}

/** One parameter of a method or argument of a tool: its schema, and the reader that turns `Sent` into `Read`. */
export class Field<Read, Sent = Read> {
  declare readonly sent?: Sent;

  constructor(
    readonly shape: FieldShape,
    readonly read: (params: Params, key: string) => Read,
  ) {}

  /** It may be left out, and null counts as left out. */
  maybe(): Field<Read | undefined, Sent | null | undefined> {
    const read = (params: Params, key: string) => (isGiven(params[key]) ? this.read(params, key) : undefined);
    return new Field({ ...this.shape, presence: 'maybe' }, read);
  }

  /** It may be left out, and null is a value of its own. */
  orNull(): Field<Read | null | undefined, Sent | null | undefined> {
    const { read } = this.maybe();
    const shape: FieldShape = { ...this.shape, keywords: nullable(this.shape.keywords), presence: 'optional' };
    return new Field(shape, (params, key) => (params[key] === null ? null : read(params, key)));
  }

  /** Required all the same, but a method's caller hears of its absence in the reader's words. */
  unlisted(presence: 'optional' | 'maybe' = 'optional'): Field<Read, Sent> {
    return new Field({ ...this.shape, presence }, this.read);
  }

  /** A method's schema holds the bounds too, and so refuses first. */
  bounded(): Field<Read, Sent> {
    return this.schema(this.shape.bounds ?? {});
  }

  /** Further keywords of its schema. One given as undefined is taken out. */
  schema(keywords: JsonSchema): Field<Read, Sent> {
    return new Field({ ...this.shape, keywords: { ...this.shape.keywords, ...keywords } }, this.read);
  }

  /** Somebody writes it to agents: a method's handler gets handles in place of the keys and passwords that stand in it. */
  words(): Field<Read, Sent> {
    return new Field({ ...this.shape, isWords: true }, this.read);
  }

  /** Callers may send it, and nothing reads it. */
  unread(): Field<undefined, Sent> {
    return this.map(() => undefined);
  }

  about(description: string): Field<Read, Sent> {
    return this.schema({ description });
  }

  /** A further step of a method's reader. Tools run no readers. */
  map<Next>(step: (value: Read, key: string) => Next): Field<Next, Sent> {
    return new Field(this.shape, (params, key) => step(this.read(params, key), key));
  }
}

export function nullable(schema: JsonSchema): JsonSchema {
  const { type, enum: values } = schema;
  return {
    ...schema,
    ...(type && { type: [...new Set([type, 'null' as const].flat())] }),
    ...(values && { enum: [...new Set([...values, null])] }),
  };
}
