import type { SecretKind } from '../records/secret.ts';

/** What a value most likely is, by its name. */
export function guessSecretKind(name: string): SecretKind {
  if (/token|jwt|bearer/i.test(name)) return 'token';
  return /password|passwd|passphrase|pwd|(?<![a-z])pass(?![a-z])/i.test(name) ? 'password' : 'api_key';
}
