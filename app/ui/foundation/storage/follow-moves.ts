// Chats, tasks and agents can get other ids while a browser is away. What it keeps by id follows here, before any of
// it is sent: else a line would reach another chat. Each place has its own mark of the last move that it knows, so
// that a page which dies in between leaves nothing half followed.

import { attempt } from '../../../../common/attempt.ts';
import { asObject, isPlainObject, tryParseJson } from '../../../../common/json.ts';
import { type IdMove, movedSince } from '../../../../common/numbers/id-moves.ts';
import { idbKv, kvReplaceAll } from './idb-kv.ts';
import { type LocalKey, localKeys, readLocal, writeLocal } from './local-store.ts';
import { movedRecord, type NewId, namesId, withNewIds } from './moved-records.ts';
import { claimIds, followedKey, typedPrefix } from './storage-owner.ts';
import { strand } from './stranded.ts';
import { takeBehind, unwrittenKey } from './write-ahead.ts';

type Entry = [key: string, value: unknown];

/** The data of the last visit is read anew. */
const readAnew = /^(offline$|chat-lines:|units?[:.])/;
const ofNoChat = /^feedback/;
const unsent = /^(chat|draft):/;
const ofNumbers = /^(upload|typed):/;
/** A recording whose chat nobody can tell any more is heard all the same. */
const speech = /^dictation/;

/** `local` are the keys of local storage that may hold ids. False when the page itself still knows the former ids. */
export async function followMoves(moves: readonly IdMove[], local: readonly LocalKey[]): Promise<boolean> {
  const last = moves.at(-1)?.id ?? '';
  // A browser that has never been told of any keeps nothing yet.
  const known = readLocal(followedKey) ?? last;
  if (known !== last) attempt(() => followInStorage(localStorage, local.flatMap(localKeys), movedSince(moves, known)));
  const isCurrent = claimIds(last);
  // What was typed in the page and not saved yet joins the rest, as before any reload.
  if (!isCurrent) dispatchEvent(new Event('pagehide'));
  for (const { key, after, record } of takeBehind(last)) {
    const moved = followed([key, record], movedSince(moves, after));
    if (moved) writeLocal(unwrittenKey(moved[0], last), JSON.stringify(moved[1]));
  }
  await followInDatabase(moves, last, known);
  return !followInTab(moves, last) && isCurrent;
}

function followInStorage(storage: Storage, keys: readonly string[], newId: NewId | undefined): void {
  const entries = keys.map((key) => [key, storage.getItem(key) ?? ''] as const);
  for (const key of keys) storage.removeItem(key);
  for (const [key, text] of entries) {
    const json = tryParseJson(text);
    const isRecord = isPlainObject(json) || Array.isArray(json);
    const moved = newId && movedRecord(isRecord ? json : text, newId);
    const write = (name: string, value: string) => attempt(() => storage.setItem(name, value));
    if (newId) write(withNewIds(key, newId), isRecord ? JSON.stringify(moved) : String(moved));
    else if (!namesId(key)) write(key, text);
  }
}

async function followInDatabase(moves: readonly IdMove[], last: string, knownOutside: string): Promise<void> {
  // What cannot be read is not sent either.
  if (!idbKv || (await idbKv.get(followedKey).catch(() => last)) === last) return;
  await kvReplaceAll((entries) => {
    const after = entries.find(([key]) => key === followedKey)?.[1];
    if (after === last) return undefined;
    const newId = movedSince(moves, typeof after === 'string' ? after : knownOutside);
    const kept = entries.filter(([key]) => key !== followedKey && !readAnew.test(key));
    return [
      ...kept.flatMap((entry) => [followed(entry, newId)].filter((moved) => moved !== undefined)),
      [followedKey, last],
    ];
  });
}

/** Nothing for an unsent text whose chat nobody can tell any more: it is left to the person. */
function followed([key, record]: Entry, newId: NewId | undefined): Entry | undefined {
  if (ofNoChat.test(key)) return [key, record];
  if (newId) return [withNewIds(key, newId), movedRecord(record, newId)];
  // Another chat may have the number by now.
  if (ofNumbers.test(key)) return undefined;
  if (speech.test(key)) return [key, { ...asObject(record), owner: undefined, draft: '' }];
  if (!unsent.test(key)) return [key, record];
  strand(record);
  return undefined;
}

/** What a tab has by itself may be from before: its address, and what was typed there. True when either named a former id. */
function followInTab(moves: readonly IdMove[], last: string): boolean {
  const known = attempt(() => sessionStorage.getItem(followedKey)) ?? last;
  attempt(() => sessionStorage.setItem(followedKey, last));
  if (known === last) return false;
  const newId = movedSince(moves, known);
  const typed = Object.keys(sessionStorage).filter((key) => key.startsWith(typedPrefix) && namesId(key));
  followInStorage(sessionStorage, typed, newId);
  const address = newId ? withNewIds(location.hash, newId) : '#/';
  if (address === location.hash) return typed.length > 0;
  history.replaceState(null, '', address);
  return true;
}
