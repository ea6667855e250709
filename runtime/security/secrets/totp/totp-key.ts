import { throwBadRequest } from '../../../../common/errors.ts';
import { isPlainObject, trimmed, tryParseJson } from '../../../../common/json.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';

const algorithms = ['SHA1', 'SHA256', 'SHA512'] as const;
const base32Alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';
const notValid =
  'This is not a valid 2FA setup key. Paste the otpauth:// link or the key shown under "enter key manually".';

/** A two-factor setup key that passed the checks. */
export interface TotpParams {
  key: Uint8Array;
  /** In upper case, without blanks, "=" and "-". */
  base32: string;
  algorithm: (typeof algorithms)[number];
  digits: number;
  /** Seconds. */
  period: number;
}

/** A pasted key or `otpauth://` link. */
export function parseTotpKey(pasted: unknown): TotpParams {
  const text = trimmed(pasted) || throwBadRequest(notValid);
  if (!/^otpauth:/i.test(text)) return totpParams(text);
  const url = tryParseUrl(text);
  const host = url?.hostname.toLowerCase();
  if (host === 'hotp') throwBadRequest('Only time-based (TOTP) keys are supported.');
  const query = (name: string) => url?.searchParams.get(name) ?? undefined;
  const key = query('secret');
  if (host !== 'totp' || !key) throwBadRequest(notValid);
  return totpParams(key, query('algorithm'), query('digits'), query('period'));
}

function totpParams(key: string, name = 'SHA1', givenDigits: unknown = 6, givenPeriod: unknown = 30): TotpParams {
  const algorithm =
    algorithms.find((known) => known === name.toUpperCase().replace('-', '')) ??
    throwBadRequest('Only the SHA1, SHA256 and SHA512 algorithms are supported.');
  const digits = Number(givenDigits);
  if (![6, 7, 8].includes(digits)) throwBadRequest('Only 6-, 7- or 8-digit codes are supported.');
  const period = Number(givenPeriod);
  if (!Number.isInteger(period) || period < 15 || period > 120) {
    throwBadRequest('Only code periods of 15 to 120 seconds are supported.');
  }
  const base32 = normalizeBase32(key);
  return { key: decodeBase32(base32), base32, algorithm, digits, period };
}

/** What the vault encrypts for a setup key. */
export function totpStoredText({ base32, algorithm, digits, period }: TotpParams): string {
  return JSON.stringify({ k: base32, a: algorithm, d: digits, p: period });
}

export function readTotpStored(text: string): TotpParams {
  const stored = tryParseJson(text);
  if (!isPlainObject(stored) || typeof stored.k !== 'string') throwBadRequest(notValid);
  return totpParams(stored.k, typeof stored.a === 'string' ? stored.a : undefined, stored.d, stored.p);
}

export function otpauthUrl({ base32, algorithm, digits, period }: TotpParams): string {
  return `otpauth://totp/key?secret=${base32}&algorithm=${algorithm}&digits=${digits}&period=${period}`;
}

function normalizeBase32(key: string): string {
  const base32 = key.replace(/[\s=-]/g, '').toUpperCase();
  if (/[^A-Z2-7]/.test(base32)) throwBadRequest('A 2FA setup key uses only the letters A–Z and the digits 2–7.');
  if (base32.length < 16 || base32.length > 128) throwBadRequest('A 2FA setup key has 16 to 128 characters.');
  return base32;
}

function decodeBase32(base32: string): Uint8Array {
  const bits = Array.from(base32, (symbol) => base32Alphabet.indexOf(symbol).toString(2).padStart(5, '0')).join('');
  return Uint8Array.from(bits.match(/.{8}/g) ?? [], (byte) => Number.parseInt(byte, 2));
}
