import { signal } from '@preact/signals';
import { splitToken } from '../routes/route.ts';
import { readLocal, writeLocal } from '../storage/local-store.ts';
import { rpc } from './rpc.ts';

const key = 'ot.token';

export const storedToken = () => readLocal(key);

/** What this browser proves itself with. */
export const token = signal(readLocal(key));

/** Any web page can open an address with a token in it: one replaces ours only when the runtime has accepted it. */
let candidate: string | undefined;

/** Moves a token out of the address, where it could be read or passed on. True when there was one. */
export function takeTokenFromAddress(): boolean {
  const { token: given, rest } = splitToken(location.hash);
  if (given === undefined) return false;
  history.replaceState(null, '', rest || location.pathname);
  if (given && given !== token.value) {
    if (token.value || readLocal(key)) candidate = given;
    else keepToken(given);
    rpc.wake();
  }
  return true;
}

export function tokenToTry(): string | undefined {
  return candidate ?? token.value;
}

export function tokenAccepted(accepted: string): void {
  if (accepted !== candidate) return;
  candidate = undefined;
  keepToken(accepted);
}

/** True when another token is left to try. */
export function fallBackFrom(refused: string): boolean {
  if (refused === candidate) candidate = undefined;
  if (refused === tokenToTry()) return false;
  rpc.wake();
  return true;
}

/** The new address opened in one tab brings the others back too. */
export function followTokenOfOtherTabs(): void {
  addEventListener('storage', (event) => {
    if (event.key !== key || !event.newValue) return;
    token.value = event.newValue;
    rpc.wake();
  });
}

export function keepToken(value: string): void {
  token.value = value;
  writeLocal(key, value);
}
