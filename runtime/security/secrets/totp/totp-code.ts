import { createHmac } from 'node:crypto';
import type { TotpParams } from './totp-key.ts';

/** RFC 4226. */
function hotpCode(
  key: Uint8Array,
  counter: number,
  digits: number,
  algorithm: TotpParams['algorithm'] = 'SHA1',
): string {
  const message = Buffer.alloc(8);
  message.writeBigUInt64BE(BigInt(Math.max(0, Math.floor(counter))));
  const digest = createHmac(algorithm.toLowerCase(), key).update(message).digest();
  const number = digest.readUInt32BE(digest.readUInt8(digest.length - 1) & 0xf) & 0x7fffffff;
  return String(number % 10 ** digits).padStart(digits, '0');
}

/** RFC 6238. */
export function totpCode(params: TotpParams, nowMs: number): { code: string; remainingMs: number } {
  const stepMs = params.period * 1000;
  const counter = Math.floor(nowMs / stepMs);
  const code = hotpCode(params.key, counter, params.digits, params.algorithm);
  return { code, remainingMs: (counter + 1) * stepMs - nowMs };
}
