import { dropUndefined, type EachField } from '../../common/columns.ts';
import type { Told } from '../../common/records/shared-column.ts';

// Scripts count as agents; an outsider is an outside agent.
export const toAll = { agent: 'all', colleague: 'all', outsider: 'all' } as const;
export const toNone = { agent: 'none', colleague: 'none', outsider: 'none' } as const;
/** An agent has no form of its own. */
export const inForm = { agent: 'all', colleague: 'form', outsider: 'form' } as const;
export const formForColleague = { agent: 'all', colleague: 'form', outsider: 'all' } as const;
export const formForAgent = { agent: 'form' } as const;
export const notToOutsider = { agent: 'all', colleague: 'all', outsider: 'none' } as const;

type InForm<Says, To extends string> = {
  [Field in keyof Says]: Says[Field] extends Record<To, 'form'> ? Field : never;
}[keyof Says];

/**
 * A record as one reader gets it. `says` names each of its fields, so that a new one doesn't compile until it is decided for all
 * readers. No view for somebody else spreads a record or leaves out by name: what was forgotten would reach them.
 */
export function toldTo<
  To extends string,
  Of extends object,
  const Says extends Readonly<Record<keyof Of, Readonly<Record<To, Told>>>>,
>(reader: To, record: Of, says: Says, forms: EachField<Pick<NoInfer<Of>, InForm<Says, To> & keyof Of>>): Of {
  const isWhole = ([field]: [string, unknown]) => says[field as keyof Of]?.[reader] === 'all';
  return dropUndefined<Of>({ ...(Object.fromEntries(Object.entries(record).filter(isWhole)) as Of), ...forms });
}
