import type { Field } from '../fields/field.ts';
import { type Fields, methodSchema } from '../fields/fields.ts';
import { is } from '../fields/is.ts';
import type { JsonSchema } from '../fields/json-schema.ts';

/** What a remote method is to both its sides: its fields and the type of its result. */
export interface Contract<F extends Fields = Fields, Result = unknown, Again extends boolean = boolean> {
  fields: F;
  /** Its description is what `rpc.methods` shows and searches. */
  schema: JsonSchema;
  /** See `longList`. */
  isLongList?: true;
  result?: Result;
  /** As the result, for the types alone: not for a `method`. */
  mayComeAgain?: Again;
}

export type Ok = { ok: true };

/** Reads on in a list that was cut off by `limit`. */
export const skip = is.integer(0).maybe().about('How many of the list the caller has read.');

/** Who may ask for some of a list may also read on behind them: by `skip`, or from a place in the list. */
export type ReadsOn<F> = 'limit' extends keyof F
  ? Extract<keyof F, 'skip' | 'before' | 'cursor'> extends never
    ? { skip: Field<number | undefined, unknown> }
    : unknown
  : unknown;

/** What no record of a compressed answer may have: the length of the whole would tell something of it. */
interface WithoutSecrets {
  id: string;
  token?: never;
  key?: never;
  code?: never;
  password?: never;
}

/**
 * `method<TaskView>().takes('Finishes a task.', { id: is.id })`: it changes the company's records, or something more comes of it
 * each time. Its row in `changing-methods.ts` says what a member's PC does with it, and a page whose answer was lost.
 */
export function method<Result = Ok>() {
  return takers<Result, false>();
}

/**
 * It changes nothing, or nothing of the company's, and may be called again. Each PC answers it for itself: what a member's PC
 * cannot tell is a `method`, with a row.
 */
export function reading<Result>() {
  return takers<Result, true>();
}

/** It changes only what is this PC's or the person's own, and a second call does nothing more, here or elsewhere. */
export function repeatable<Result = Ok>() {
  return takers<Result, true>();
}

/** As `reading`, for an answer that grows with the company: it goes compressed to other devices, as nothing else does. */
export function longList<Item extends WithoutSecrets>() {
  return takers<Item[], true>({ isLongList: true });
}

function takers<Result, Again extends boolean>(marks: Pick<Contract, 'isLongList'> = {}) {
  const contract =
    (more: JsonSchema) =>
    <F extends Fields = Record<never, never>>(
      description: string,
      fields = {} as F & ReadsOn<NoInfer<F>>,
    ): Contract<F, Result, Again> => ({
      fields,
      schema: { description, ...methodSchema(fields), ...more },
      ...marks,
    });
  return {
    /** Further keys are ignored. */
    takes: contract({}),
    /** Further keys are refused. */
    takesOnly: contract({ additionalProperties: false }),
  };
}
