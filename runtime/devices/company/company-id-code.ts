import { createHash } from 'node:crypto';
import { luhnDigit, pairCodeDigits } from '../../../common/devices/pair-code.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';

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
  const digits = String(number % 10 ** (pairCodeDigits - 1)).padStart(pairCodeDigits - 1, '0');
  return digits + luhnDigit(digits);
}
