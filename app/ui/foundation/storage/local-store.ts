// Local storage may be full, forbidden or missing: every failure is ignored, and a failed read gives nothing.

import { attempt } from '../../../../common/attempt.ts';
import { tryParseJson } from '../../../../common/json.ts';

export type LocalKey = `${'ot' | 'tamsel'}.${string}`;

export function readLocal(key: LocalKey): string | undefined {
  return attempt(() => localStorage.getItem(key) ?? undefined);
}

export function readLocalJson(key: LocalKey): unknown {
  return tryParseJson(readLocal(key) ?? '');
}

/** No value removes the key. */
export function writeLocal(key: LocalKey, value: string | undefined): void {
  attempt(() => (value === undefined ? localStorage.removeItem(key) : localStorage.setItem(key, value)));
}

export function localKeys(prefix: LocalKey): LocalKey[] {
  const keys = attempt(() => Object.keys(localStorage)) ?? [];
  return keys.filter((key): key is LocalKey => key.startsWith(prefix));
}
