import { type Fields, methodSchema } from '../fields/fields.ts';
import type { JsonSchema } from '../fields/json-schema.ts';

/** What a remote method is to both its sides: its fields and the type of its result. */
export interface Contract<F extends Fields = Fields, Result = unknown> {
  fields: F;
  /** Its description is what `rpc.methods` shows and searches. */
  schema: JsonSchema;
  result?: Result;
}

export type Ok = { ok: true };

/** `method<TaskView>().takes('Gives one task.', { id: is.id })`. */
export function method<Result = Ok>() {
  const contract =
    (more: JsonSchema) =>
    <F extends Fields = Record<never, never>>(description: string, fields = {} as F): Contract<F, Result> => ({
      fields,
      schema: { description, ...methodSchema(fields), ...more },
    });
  return {
    /** Further keys are ignored. */
    takes: contract({}),
    /** Further keys are refused. */
    takesOnly: contract({ additionalProperties: false }),
  };
}
