import { isSensitiveName } from '../../../../../common/redaction/sensitive-names.ts';
import type { NamedValue } from '../../../../../common/secrets/parse-secrets-text.ts';

const settingName = /(?:^|_)(?:url|uri|host|port|path|dir|file|endpoint|domain|timeout|ttl|enabled)$/i;

/** Why a pair of a `.env` or JSON file is not taken as a secret; nothing when it is one. */
export function keyValueSkipReason({ name, value }: NamedValue, minChars: number): string | undefined {
  const { length } = value.trim();
  if (length === 0) return 'the value is empty';
  if (length < minChars) {
    return `the value is only ${length} characters (at least ${minChars} are needed so it can be masked)`;
  }
  const words = name.replace(/(?<=[a-z\d])(?=[A-Z])|[.-]/g, '_');
  if (looksSecretByName(words, value) || credentialLikeId(words, value.trim())) return undefined;
  return 'looks like a plain setting, not a secret (its name has no key, token, secret, password or similar word, and the value is no long credential-like id) – rename it, or add it with secrets.save';
}

function looksSecretByName(words: string, value: string): boolean {
  if (/:\/\/[^/@:\s]*:[^/@\s]+@/.test(value)) return true;
  return isSensitiveName(words, 'web') && (!settingName.test(words) || /webhook|dsn/i.test(words));
}

function credentialLikeId(words: string, value: string): boolean {
  if (!/(?:^|_)id$/i.test(words) || !/^[\w.~-]{32,}={0,2}$/.test(value)) return false;
  const digits = value.replace(/\D/g, '').length;
  const [lower, upper] = [/[a-z]/.test(value), /[A-Z]/.test(value)];
  return digits > 0 && (lower || upper) && (digits * 5 >= value.length || (lower && upper));
}
