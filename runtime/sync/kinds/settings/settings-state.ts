import { asObject, type JsonObject, ownValue } from '../../../../common/json.ts';
import { type Dated, type DatedValues, isUnset, withoutOldRemovals } from '../dated-values.ts';
import { gathered, spread } from './growing-lists.ts';

/** `single` names the setting whose bare value the state has. */
export function stateOf(values: DatedValues, single?: string): JsonObject {
  const given = Object.entries(values).filter(([, { value }]) => value !== null);
  const settings = gathered(Object.fromEntries(given.map(([name, { value }]) => [name, value])));
  return {
    value: single ? (settings[single] ?? null) : settings,
    at: Object.fromEntries(Object.entries(values).map(([name, { at }]) => [name, at])),
  };
}

/** Without times of its own, each setting is as old as the whole; one that is left out was taken back. */
export function datedValues(state: JsonObject, names: string[], changedAt: number, single?: string): DatedValues {
  const values = spread(single ? { [single]: state.value } : asObject(state.value));
  const times = state.at === undefined ? undefined : asObject(state.at);
  const all = new Set([
    ...Object.keys(values),
    ...Object.keys(times ?? {}),
    ...(times || changedAt === 0 ? [] : names),
  ]);
  const dated = [...all].flatMap((name): [string, Dated][] => {
    const value = ownValue(values, name) ?? null;
    const at = times ? Number(ownValue(times, name)) : changedAt;
    return !Number.isSafeInteger(at) || (at <= 0 && isUnset(value)) ? [] : [[name, { value, at }]];
  });
  return withoutOldRemovals(Object.fromEntries(dated));
}
