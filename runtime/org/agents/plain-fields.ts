// A field of an agent that `agentFields` gives a bound: how agents write it, and what is kept of that.
import type { Field } from '../../../common/fields/field.ts';
import type { Fields } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { isGiven } from '../../../common/json.ts';
import { type AgentField, agentFields, type Bound, type PlainField } from '../../../common/records/agent-columns.ts';
import { checkBoundedText, rejectField } from '../fields/field-checks.ts';

const bounds = Object.entries<AgentField & { plain?: Bound }>(agentFields).flatMap(([field, { plain }]) =>
  plain ? [[field as PlainField, plain] as const] : [],
);
export const plainFields = bounds.map(([field]) => field);

type Plain<Value> = { [Name in PlainField]: Value };

/** With an argument for each plain field that has none among these, where it may be told more of. */
export function withPlainArguments<Of extends Fields>(fields: Of): Of & Omit<Plain<Field<unknown>>, keyof Of> {
  const others = bounds.filter(([field]) => !(field in fields)).map(([field, bound]) => [field, plainArgument(bound)]);
  return { ...fields, ...Object.fromEntries(others) };
}

/** Of a record or of arguments. */
export function plainOf(values: { [Name in PlainField]?: unknown }): Plain<unknown> {
  return Object.fromEntries(plainFields.map((field) => [field, values[field]])) as Plain<unknown>;
}

/** What is to be kept of those that are changed. */
export function checkPlain(changes: { [Name in PlainField]?: unknown }): [PlainField, unknown][] {
  return bounds.flatMap(([field, bound]) =>
    field in changes ? [[field, checkBound(bound, changes[field], field)]] : [],
  );
}

/** '' takes a text or a choice away. */
export function plainArgument(bound: Bound): Field<unknown> {
  if (bound === 'yes or no') return is.boolean.maybe();
  return 'upTo' in bound ? is.text(bound.upTo).maybe() : is.oneOf(['', ...bound.oneOf]).maybe();
}

/** What is empty, or no, is not kept. */
export function checkBound(bound: Bound, value: unknown, label: string): string | true | undefined {
  if (bound !== 'yes or no' && 'upTo' in bound) {
    return checkBoundedText(value ?? '', label, bound.upTo).trim() || undefined;
  }
  if (!isGiven(value) || value === (bound === 'yes or no' ? false : '')) return undefined;
  if (bound === 'yes or no') return value === true || rejectField(`Choose yes or no for ${label}.`, label);
  return bound.oneOf.find((word) => word === value) ?? rejectField(`Choose a valid ${label}.`, label);
}
