import { attempt } from '../../../../common/attempt.ts';
import { tryParseJson } from '../../../../common/json.ts';
import { typedPrefix } from '../../foundation/storage/storage-owner.ts';
import { SignalMap } from '../signal-map.ts';

/**
 * What is being typed in this tab, by what it is about. It outlasts the view and a reload, as of a phone that has ended
 * the page meanwhile; other tabs don't see it.
 */
export function typedMap<Value>(name: string, isValid: (value: unknown) => value is Value): SignalMap<Value> {
  const map = new SignalMap<Value>();
  const prefix = `${typedPrefix}${name}.`;
  for (const key of attempt(() => Object.keys(sessionStorage)) ?? []) {
    const value = key.startsWith(prefix) && tryParseJson(attempt(() => sessionStorage.getItem(key)) ?? '');
    if (value && isValid(value)) map.set(key.slice(prefix.length), value);
  }
  map.watch((key) => {
    const value = map.peek(key);
    attempt(() =>
      value === undefined
        ? sessionStorage.removeItem(prefix + key)
        : sessionStorage.setItem(prefix + key, JSON.stringify(value)),
    );
  });
  return map;
}
