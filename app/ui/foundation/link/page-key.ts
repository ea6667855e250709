import { computed, signal } from '@preact/signals';
import { asText, isPlainObject } from '../../../../common/json.ts';
import { splitToken } from '../routes/route.ts';
import { readLocal, readLocalJson, writeLocal } from '../storage/local-store.ts';
import { rpc } from './rpc.ts';

/** What this browser proves itself with. It never leaves the browser. */
export interface PageKey {
  secret: string;
  /** The key of the runtime that knows the browser by it: nobody else is told anything. */
  runtime: string;
  /** Stands in for the company's id, which a colleague is not told. */
  company: string;
}

const keyPlace = 'ot.key';
/** From the address, from pairing or from an older version: the first link puts a key in its place. */
const tokenPlace = 'ot.token';

export const pageKey = signal(storedKey());
const token = signal(readLocal(tokenPlace));
export const isSignedIn = computed(() => pageKey.value !== undefined || Boolean(token.value));

/** Any web page can open an address with a token in it: it counts for nothing while this browser is signed in. */
export const offeredToken = signal<string | undefined>(undefined);

export function storedKey(): PageKey | undefined {
  const stored = readLocalJson(keyPlace);
  if (!isPlainObject(stored)) return undefined;
  const [secret, runtime, company] = [stored.secret, stored.runtime, stored.company].map(asText);
  return secret && runtime && company ? { secret, runtime, company } : undefined;
}

/** Moves a token out of the address, where it could be read or passed on. True when there was one. */
export function takeTokenFromAddress(): boolean {
  const { token: given, rest } = splitToken(location.hash);
  if (given === undefined) return false;
  history.replaceState(null, '', rest || location.pathname);
  if (given && given !== token.value) {
    if (isSignedIn.value) offeredToken.value = given;
    else setToken(given);
    rpc.wake();
  }
  return true;
}

/** What the runtime may know this browser by. The next one is tried when it refuses the one before. */
export function waysIn(): (PageKey | string)[] {
  return [pageKey, token, offeredToken].flatMap((way) => way.peek() || []);
}

/** In the place of the token with which the runtime was told of it. */
export function keepKey(key: PageKey, used: string): void {
  pageKey.value = key;
  writeLocal(keyPlace, JSON.stringify(key));
  setToken(undefined);
  // Of an older version.
  writeLocal('ot.staying', undefined);
  if (offeredToken.peek() === used) offeredToken.value = undefined;
}

/** The new address opened in one tab brings the others back too. */
export function followOtherTabs(): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (!newValue || (key !== keyPlace && key !== tokenPlace)) return;
    pageKey.value = storedKey();
    token.value = readLocal(tokenPlace);
    rpc.wake();
  });
}

function setToken(value: string | undefined): void {
  token.value = value;
  writeLocal(tokenPlace, value);
}
