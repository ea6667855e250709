// A write to IndexedDB takes a moment and dies with its page. Until it is done, the record waits in local
// storage, which is written at once: what was typed just before a reload is not lost.

import { localKeys, readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';
import { ownsStorage } from '../../foundation/storage/storage-owner.ts';

const prefix = 'ot.unwritten.';

export function noteUnwritten(key: string, record: unknown): void {
  if (ownsStorage()) writeLocal(`${prefix}${key}`, JSON.stringify(record));
}

export function forgetUnwritten(key: string): void {
  if (ownsStorage()) writeLocal(`${prefix}${key}`, undefined);
}

export function unwrittenValues(keyPrefix: string): unknown[] {
  return localKeys(`${prefix}${keyPrefix}`).map(readLocalJson);
}
