// A write to IndexedDB takes a moment and dies with its page. Until it is done, the record waits in local
// storage, which is written at once: what was typed just before a reload is not lost.
import { localKeys, readLocalJson, writeLocal } from './local-store.ts';

const prefix = 'ot.unwritten.';
let wiped = false;

export function noteUnwritten(key: string, record: unknown): void {
  if (!wiped) writeLocal(`${prefix}${key}`, JSON.stringify(record));
}

export function forgetUnwritten(key: string): void {
  writeLocal(`${prefix}${key}`, undefined);
}

export function unwrittenValues(keyPrefix: string): unknown[] {
  return localKeys(`${prefix}${keyPrefix}`).map(readLocalJson);
}

/** Forgets every record, and keeps this page from noting another. */
export function wipeUnwritten(): void {
  wiped = true;
  for (const key of localKeys(prefix)) writeLocal(key, undefined);
}
