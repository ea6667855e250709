import { isPlainObject, tryParseJson } from '../../common/json.ts';

/** The setup link of a two-factor key in the form the vault seals it in; nothing for any other text. */
export function otpauthUrlOfStored(stored: string): string | undefined {
  const key = tryParseJson(stored);
  if (!isPlainObject(key) || typeof key.k !== 'string') return undefined;
  const { k, a = 'SHA1', d = 6, p = 30 } = key;
  return `otpauth://totp/key?${new URLSearchParams({ secret: k, algorithm: `${a}`, digits: `${d}`, period: `${p}` })}`;
}
