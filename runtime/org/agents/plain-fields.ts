// A field of an agent that `agentFields` gives a bound: how agents write it, and what is kept of that.
import type { Field } from '../../../common/fields/field.ts';
import type { Fields } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { isGiven } from '../../../common/json.ts';
import { type AgentField, agentFields, type Bound, type PlainField } from '../../../common/records/agent-columns.ts';
import { checkBoundedText, rejectField } from '../fields/field-checks.ts';

type Row = AgentField & { plain?: Bound };
type Plain<Value> = { [Name in PlainField]: Value };

const bounds = Object.entries<Row>(agentFields).flatMap(([field, { plain, inTool }]) =>
  plain ? { field: field as PlainField, bound: plain, inTool } : [],
);

/** `fields` may have one of its own, which says more to agents. */
export function withPlainArguments<Of extends Fields>(fields: Of): Of & Omit<Plain<Field<unknown>>, keyof Of> {
  const lacking = bounds.filter(({ field, inTool }) => inTool && !(field in fields));
  const others = Object.fromEntries(lacking.map(({ field, bound }) => [field, plainArgument(bound)]));
  return { ...fields, ...(others as Omit<Plain<Field<unknown>>, keyof Of>) };
}

export function plainOf(given: Partial<Plain<unknown>>): Plain<unknown> {
  return Object.fromEntries(bounds.map(({ field }) => [field, given[field]])) as Plain<unknown>;
}

/** What is to be kept of those that are changed. */
export function checkPlain(changes: Partial<Plain<unknown>>): Partial<Plain<unknown>> {
  const changed = bounds.filter(({ field }) => field in changes);
  return Object.fromEntries(changed.map(({ field, bound }) => [field, checkBound(bound, changes[field], field)]));
}

/** '' takes a text or a choice away. */
export function plainArgument(bound: Bound): Field<unknown> {
  if (bound === 'yes or no') return is.boolean.maybe();
  return 'upTo' in bound ? is.text(bound.upTo).maybe() : is.oneOf(['', ...bound.oneOf]).maybe();
}

/** What is empty, or no, is not kept. */
export function checkBound(bound: Bound, value: unknown, label: string): string | true | undefined {
  if (bound === 'yes or no') {
    if (typeof (value ?? false) !== 'boolean') rejectField(`Choose yes or no for ${label}.`, label);
    return value === true || undefined;
  }
  if ('upTo' in bound) return checkBoundedText(value ?? '', label, bound.upTo).trim() || undefined;
  if (!isGiven(value) || value === '') return undefined;
  return bound.oneOf.find((word) => word === value) ?? rejectField(`Choose a valid ${label}.`, label);
}
