// Two people compare four digits. Whoever stands between the two devices had to commit to a number before it could know
// which digits would come of it.

import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { type CodeMeaning, meaningKey } from '../../../common/devices/pair-code.ts';
import { fromBase64Url, toBase64Url } from '../../../machine/encodings.ts';
import { verifySignature } from '../../storage/devices/keys.ts';
import { hkdfSha256, openAt, sealAt } from '../link/agreement.ts';

const nonceBytes = 16;
const maxFieldChars = 100;
const maxSignatureChars = 200;
const maxGrantChars = 400_000;
const keyBytes = 32;

export function newNonce(): Uint8Array {
  return randomBytes(nonceBytes);
}

/** The bytes of a field that must have exactly that many. */
export function bytesOf(text: unknown, count = keyBytes): Uint8Array | undefined {
  if (typeof text !== 'string' || text.length > maxFieldChars) return undefined;
  const bytes = attempt(() => fromBase64Url(text));
  return bytes?.length === count ? bytes : undefined;
}

export function nonceOf(text: unknown): Uint8Array | undefined {
  return bytesOf(text, nonceBytes);
}

export function commitment(ephA: Uint8Array, ephB: Uint8Array, na: Uint8Array): string {
  return toBase64Url(lpHash(['ot-remote-v1 commit', ephA, ephB, na]));
}

/** Both device infos as their owners sent them, `a` being the device that is asked. */
export function transcript(
  [a, b]: readonly [object, object],
  [ephA, ephB]: readonly [Uint8Array, Uint8Array],
  commit: string,
  meaning: CodeMeaning,
): Uint8Array {
  const infos = [canonicalJson(a), canonicalJson(b)];
  return lpHash(['ot-remote-v1 transcript', ...infos, ephA, ephB, commit, meaningKey(meaning)]);
}

export function sessionKey(secret: Uint8Array, t: Uint8Array): Uint8Array {
  return hkdfSha256(secret, t, 'ot-remote-v1 key', keyBytes);
}

export function matchCode(t: Uint8Array, na: Uint8Array, nb: Uint8Array): string {
  const number = Buffer.from(lpHash(['ot-remote-v1 code', t, na, nb])).readUInt32BE(0) % 10_000;
  return String(number).padStart(4, '0');
}

export function signedBytes(side: 'A' | 'B', t: Uint8Array): Uint8Array {
  return Buffer.concat([Buffer.from(`ot-remote-v1 ${side}|`), t]);
}

export function verifySide(publicKey: string, side: 'A' | 'B', t: Uint8Array, signature: unknown): boolean {
  if (typeof signature !== 'string' || signature.length > maxSignatureChars) return false;
  const [key, sig] = [attempt(() => fromBase64Url(publicKey)), attempt(() => fromBase64Url(signature))];
  return key !== undefined && sig !== undefined && verifySignature(key, signedBytes(side, t), sig);
}

export function mac(key: Uint8Array, label: string, parts: readonly unknown[]): string {
  const text = ['ot-pair-v1', label, ...parts.map(canonicalJson)].join('|');
  return toBase64Url(createHmac('sha256', key).update(text).digest());
}

export function macOk(expected: string, got: unknown): boolean {
  const [a, b] = [Buffer.from(expected), Buffer.from(typeof got === 'string' ? got : '')];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** Once for each request: two answers under the same key would give the company's key away. */
export function sealGrant(key: Uint8Array, t: Uint8Array, answer: object): string {
  return toBase64Url(sealAt(grantKey(key, t), 0n, Buffer.from(JSON.stringify(answer))));
}

export function openGrant(key: Uint8Array, t: Uint8Array, text: unknown): unknown {
  if (typeof text !== 'string' || text.length > maxGrantChars) return undefined;
  const sealed = attempt(() => fromBase64Url(text));
  const plain = sealed && openAt(grantKey(key, t), 0n, sealed);
  return plain && attempt(() => JSON.parse(Buffer.from(plain).toString()) as unknown);
}

function grantKey(key: Uint8Array, t: Uint8Array): Uint8Array {
  return hkdfSha256(key, t, 'ot-pair-v2 grant', keyBytes);
}

function lpHash(parts: readonly (string | Uint8Array)[]): Uint8Array {
  const hash = createHash('sha256');
  for (const part of parts) {
    const bytes = Buffer.from(part as string);
    hash.update(`${bytes.length}:`).update(bytes);
  }
  return hash.digest();
}
