import { signal } from '@preact/signals';
import { readLocal, writeLocal } from '../../data/storage/local-store.ts';
import { splitToken } from '../routes/route.ts';
import { rpc } from './rpc.ts';

const key = 'ot.token';

/** What this browser proves itself with. */
export const token = signal(readLocal(key));

let replaced: string | undefined;

/** Moves a token out of the address, where it could be read or passed on. True when there was one. */
export function takeTokenFromAddress(): boolean {
  const { token: given, rest } = splitToken(location.hash);
  if (given === undefined) return false;
  history.replaceState(null, '', rest || location.pathname);
  if (given && given !== token.value) {
    replaced = token.value;
    keepToken(given);
  }
  return true;
}

/** An old address, out of a bookmark for instance, must not cost a token that works. True when another is left to try. */
export function fallBackFrom(refused: string): boolean {
  if (refused !== token.value) return true;
  if (!replaced) return false;
  keepToken(replaced);
  replaced = undefined;
  return true;
}

export function tokenAccepted(): void {
  replaced = undefined;
}

/** The new address opened in one tab brings the others back too. */
export function followTokenOfOtherTabs(): void {
  addEventListener('storage', (event) => {
    if (event.key !== key || !event.newValue) return;
    token.value = event.newValue;
    rpc.wake();
  });
}

function keepToken(value: string): void {
  token.value = value;
  writeLocal(key, value);
  rpc.wake();
}
