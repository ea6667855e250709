import { createHash } from 'node:crypto';
import { fromBase64Url, sha256Hex } from '../../storage/devices/encodings.ts';

const codeDigits = 9;

/** Names the company. */
export function companyIdOf(companyKey: string): string {
  return nineDigitCode(`ot-remote-id-v1|${sha256Hex(fromBase64Url(companyKey))}`);
}

/** Names one person of the company. */
export function myIdOf(companyKey: string, user: number): string {
  return nineDigitCode(`ot-personal-id-v1|${companyKey}|${user}`);
}

export function nineDigitCode(text: string): string {
  const hash = createHash('sha256').update(text).digest();
  const number = hash.readUInt32BE(0) * 4 + (hash.readUInt8(4) & 3);
  const digits = String(number % 10 ** (codeDigits - 1)).padStart(codeDigits - 1, '0');
  return digits + luhnDigit(digits);
}

export function luhnDigit(digits: string): number {
  const sum = [...digits].reverse().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 === 0 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return (10 - (sum % 10)) % 10;
}

export function isNineDigitCode(text: unknown): text is string {
  return typeof text === 'string' && /^\d{9}$/.test(text) && luhnDigit(text.slice(0, -1)) === Number(text.at(-1));
}

/** What a person typed, or a pairing link. Fails with what is wrong. */
export function readPairCode(text: string): string {
  const typed = /\/pair\/?#/.test(text) ? text.slice(text.lastIndexOf('#') + 1) : text;
  const code = typed.replace(/[\s-]/g, '');
  if (!/^\d+$/.test(code)) throw new Error('Enter the 9-digit Company ID or My ID.');
  if (code.length !== codeDigits) throw new Error('A code has 9 digits.');
  if (!isNineDigitCode(code)) throw new Error('This code has a typo. Check the digits.');
  return code;
}
