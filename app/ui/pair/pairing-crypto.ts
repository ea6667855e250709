// The joining side of pairing in a browser. On plain http it has no cryptography of its own to offer.
import { gcm } from '@noble/ciphers/aes.js';
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { attempt } from '../../../common/attempt.ts';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { type CodeMeaning, luhnDigit, meaningKey } from '../../../common/devices/pair-code.ts';
import { asObject, tryParseJson } from '../../../common/json.ts';
import { fromBase64Url, toBase64Url } from '../foundation/base64-url.ts';

export function randomBytes(count: number): Uint8Array {
  return crypto.getRandomValues(new Uint8Array(count));
}

export const newKeys = () => ({ signing: ed25519.keygen(), ephemeral: x25519.keygen() });

export function transcript(
  [theirs, own]: readonly [object, object],
  [theirEph, ownEph]: readonly [Uint8Array, Uint8Array],
  commit: string,
  meaning: CodeMeaning,
): Uint8Array {
  return hashOf(
    'ot-remote-v1 transcript',
    canonicalJson(theirs),
    canonicalJson(own),
    theirEph,
    ownEph,
    commit,
    meaningKey(meaning),
  );
}

export function commitment(theirEph: Uint8Array, ownEph: Uint8Array, na: Uint8Array): string {
  return toBase64Url(hashOf('ot-remote-v1 commit', theirEph, ownEph, na));
}

/** The four digits that both devices show. */
export function matchCode(t: Uint8Array, na: Uint8Array, nb: Uint8Array): string {
  return String(firstNumber(hashOf('ot-remote-v1 code', t, na, nb)) % 10_000).padStart(4, '0');
}

export function sessionKey(secret: Uint8Array, theirEph: Uint8Array, t: Uint8Array): Uint8Array {
  return hkdf(sha256, x25519.getSharedSecret(secret, theirEph), t, utf8ToBytes('ot-remote-v1 key'), 32);
}

export function signSide(secret: Uint8Array, t: Uint8Array): string {
  return toBase64Url(ed25519.sign(concatBytes(utf8ToBytes('ot-remote-v1 B|'), t), secret));
}

export function verifySide(publicKey: unknown, t: Uint8Array, signature: unknown): boolean {
  return isSigned(publicKey, concatBytes(utf8ToBytes('ot-remote-v1 A|'), t), signature);
}

export function mac(key: Uint8Array, label: string, ...parts: unknown[]): string {
  const text = ['ot-pair-v1', label, ...parts.map(canonicalJson)].join('|');
  return toBase64Url(hmac(sha256, key, utf8ToBytes(text)));
}

export function openGrant(key: Uint8Array, t: Uint8Array, sealed: unknown): unknown {
  const grantKey = hkdf(sha256, key, t, utf8ToBytes('ot-pair-v2 grant'), 32);
  const plain = attempt(() => gcm(grantKey, new Uint8Array(12)).decrypt(fromBase64Url(sealed)));
  return plain && tryParseJson(new TextDecoder().decode(plain));
}

/** Whether the company's key vouches for the device, and the code is that company's. */
export function provesCode(cert: unknown, deviceKey: unknown, code: string, meaning: CodeMeaning): boolean {
  const { company, device, user, key, sig } = asObject(cert);
  const text = `ot-cert-v1|${[company, device, user, key].join('|')}`;
  if (key !== deviceKey || !isSigned(company, utf8ToBytes(text), sig)) return false;
  const named =
    meaning.kind === 'company'
      ? `ot-remote-id-v1|${bytesToHex(sha256(fromBase64Url(company)))}`
      : `ot-personal-id-v1|${company}|${meaning.user}`;
  return nineDigitCode(named) === code;
}

function isSigned(publicKey: unknown, data: Uint8Array, signature: unknown): boolean {
  return attempt(() => ed25519.verify(fromBase64Url(signature), data, fromBase64Url(publicKey))) ?? false;
}

function nineDigitCode(text: string): string {
  const hash = sha256(utf8ToBytes(text));
  const number = firstNumber(hash) * 4 + ((hash[4] ?? 0) & 3);
  const digits = String(number % 10 ** 8).padStart(8, '0');
  return digits + luhnDigit(digits);
}

function firstNumber(bytes: Uint8Array): number {
  return new DataView(bytes.buffer, bytes.byteOffset).getUint32(0);
}

function hashOf(...parts: (string | Uint8Array)[]): Uint8Array {
  const bytes = parts.map((part) => (typeof part === 'string' ? utf8ToBytes(part) : part));
  return sha256(concatBytes(...bytes.flatMap((part) => [utf8ToBytes(`${part.length}:`), part])));
}
