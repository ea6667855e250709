// A write to IndexedDB takes a moment and dies with its page. Until it is done, the record waits in local
// storage, which is written at once: what was typed just before a reload is not lost.

import { localKeys, readLocalJson, writeLocal } from './local-store.ts';
import { isOfPagesCompany, lastMoveOfPage } from './storage-owner.ts';

export const unwrittenPrefix = 'ot.unwritten.';

export function noteUnwritten(key: string, record: unknown): void {
  if (isOfPagesCompany()) writeLocal(unwrittenKey(key), JSON.stringify(record));
}

/** But for what another tab has noted since. */
export function forgetUnwritten(key: string, isNewer: (record: unknown) => boolean = () => false): void {
  const name = unwrittenKey(key);
  if (isOfPagesCompany() && !isNewer(readLocalJson(name))) writeLocal(name, undefined);
}

export function unwrittenValues(keyPrefix: string): unknown[] {
  return localKeys(unwrittenKey(keyPrefix)).map(readLocalJson);
}

/** Names the move of ids that the record knows: a tab may write on when another has followed a later one. */
export function unwrittenKey(key: string, lastMove = lastMoveOfPage()) {
  return `${unwrittenPrefix}${lastMove && `${lastMove}|`}${key}` as const;
}

/** Takes out the records that don't know the last move, each with the move that it does know. */
export function takeBehind(lastMove: string): { key: string; after: string; record: unknown }[] {
  return localKeys(unwrittenPrefix).flatMap((name) => {
    const [, after = '', key = ''] = /^(?:(mov_\w+)\|)?(.*)$/s.exec(name.slice(unwrittenPrefix.length)) ?? [];
    if (after === lastMove) return [];
    const record = readLocalJson(name);
    writeLocal(name, undefined);
    return { key, after, record };
  });
}
