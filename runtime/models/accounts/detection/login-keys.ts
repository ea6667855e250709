import { basename } from 'node:path';
import { onDefaultLogin } from '../../../../common/models/accounts/default-login.ts';
import type { Account } from '../../../../common/records/account.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import type { LoginIdentity } from '../sign-ins/homes/login-files.ts';

export function defaultLoginKey(provider: string): string {
  return `${provider}:default`;
}

export function homeKey(provider: string, home: string): string {
  return `${provider}:${basename(home)}`;
}

export function serverKey(provider: string, baseUrl: string): string {
  return `${provider}:${baseUrl}`;
}

/** Names a login without its address, since the key stands in settings.json. */
export function loginKey(provider: string, email: string, owner?: string): string {
  const plain = `${provider}:login:${sha256Hex(email.trim().toLowerCase()).slice(0, 16)}`;
  return owner ? `${plain}:${sha256Hex(owner).slice(0, 12)}` : plain;
}

/** An unknown owner, on either side, matches any. */
export function matchesLogin(key: string, provider: string, { email, who }: LoginIdentity): boolean {
  if (!email) return false;
  const plain = loginKey(provider, email);
  return key === plain || (who ? key === loginKey(provider, email, who) : key.startsWith(`${plain}:`));
}

/** The keys under which detection would offer the account again. */
export function dismissKeysOf(account: Account): string[] {
  const { provider, auth, home, baseUrl } = account;
  if (auth === 'local' && baseUrl) return [serverKey(provider, baseUrl)];
  if (auth !== 'cli') return [];
  return [...(onDefaultLogin(account) ? [defaultLoginKey(provider)] : []), ...(home ? [homeKey(provider, home)] : [])];
}
