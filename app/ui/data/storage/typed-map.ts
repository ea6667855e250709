import { attempt } from '../../../../common/attempt.ts';
import { newId } from '../../../../common/ids.ts';
import { tryParseJson } from '../../../../common/json.ts';
import { holdLock } from '../../foundation/storage/hold-lock.ts';
import { localKeys, readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { isOfPagesCompany, typedCopies, typedPrefix } from '../../foundation/storage/storage-owner.ts';
import { SignalMap } from '../signal-map.ts';

// The browser forgets a tab's session storage when it is killed. So each page also lays a copy into local storage, under a
// name whose lock it holds. The next page takes over the copies of those that are gone.

/** A page that is being reloaded lets go of its locks within that time. */
const longestWaitMs = 500;

const own = `${typedCopies}${newId('page')}.` as const;
const hasLocks = Boolean(globalThis.navigator?.locks);
const takers = new Set<(rest: string) => void>();
if (hasLocks) void holdLock(own).then(takeLeft);

/**
 * What is being typed in this tab, by what it is about. It outlasts the view, a reload, as of a phone that has ended the page
 * meanwhile, and the browser; other tabs don't see it.
 */
export function typedMap<Value>(name: string, isValid: (value: unknown) => value is Value): SignalMap<Value> {
  const map = new SignalMap<Value>();
  const prefix = `${name}.`;
  const take = (rest: string) => {
    const value =
      rest.startsWith(prefix) && tryParseJson(attempt(() => sessionStorage.getItem(typedPrefix + rest)) ?? '');
    if (value && isValid(value)) map.set(rest.slice(prefix.length), value);
  };
  const keys = attempt(() => Object.keys(sessionStorage)) ?? [];
  for (const key of keys) if (key.startsWith(typedPrefix)) take(key.slice(typedPrefix.length));
  takers.add(take);
  map.watch((key) => {
    const value = map.peek(key);
    write(prefix + key, value === undefined ? undefined : JSON.stringify(value));
  });
  return map;
}

/** No text removes it. */
function write(rest: string, text: string | undefined): void {
  attempt(() =>
    text === undefined
      ? sessionStorage.removeItem(typedPrefix + rest)
      : sessionStorage.setItem(typedPrefix + rest, text),
  );
  if (hasLocks && isOfPagesCompany()) writeLocal(`${own}${rest}`, text);
}

async function takeLeft(): Promise<void> {
  const others = localKeys(typedCopies).filter((key) => !key.startsWith(own));
  for (const page of new Set(others.map((key) => key.split('.', 3).join('.')))) {
    const letGo = await holdLock(`${page}.`, AbortSignal.timeout(longestWaitMs));
    if (!letGo) continue;
    for (const key of localKeys(`${page}.` as typeof own)) {
      const rest = key.slice(page.length + 1);
      // After a reload, the tab has it already, and the person may have typed on.
      const known = attempt(() => sessionStorage.getItem(typedPrefix + rest)) ?? undefined;
      write(rest, known ?? readLocal(key));
      writeLocal(key, undefined);
      if (known === undefined) for (const take of takers) take(rest);
    }
    letGo();
  }
}
