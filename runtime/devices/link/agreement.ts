// What every protocol between devices is built on: X25519 agrees on a secret, HKDF makes keys of it, AES-256-GCM seals.
import {
  createCipheriv,
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
} from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';

const keyBytes = 32;
const tagBytes = 16;
const ivBytes = 12;
const counterBytesCount = 8;
const sealedAtOnce = 64 * 1024;
const cipher = 'aes-256-gcm';
/** What stands before the raw bytes in the DER of an X25519 public key. */
const publicKeyPrefix = Buffer.from('302a300506032b656e032100', 'hex');

/** Made for one session, and forgotten with it. */
export interface Ephemeral {
  privateKey: KeyObject;
  publicKey: Uint8Array;
}

export function newEphemeral(): Ephemeral {
  const { privateKey, publicKey } = generateKeyPairSync('x25519');
  return { privateKey, publicKey: publicKey.export({ type: 'spki', format: 'der' }).subarray(-keyBytes) };
}

export function sharedSecret(privateKey: KeyObject, peerKey: Uint8Array): Uint8Array {
  if (peerKey.length !== keyBytes) throw new Error('bad key');
  const publicKey = createPublicKey({
    key: Buffer.concat([publicKeyPrefix, peerKey]),
    type: 'spki',
    format: 'der',
  });
  // Node refuses the keys whose secret anybody knows.
  const secret = attempt(() => diffieHellman({ privateKey, publicKey }));
  if (!secret || secret.every((byte) => byte === 0)) throw new Error('weak key');
  return secret;
}

export function hkdfSha256(input: Uint8Array, salt: Uint8Array, info: string, length: number): Uint8Array {
  return new Uint8Array(hkdfSync('sha256', input, salt, info, length));
}

/** One for each direction, so that no key meets the same counter twice. */
export function twoKeys(input: Uint8Array, salt: Uint8Array, info: string): [Uint8Array, Uint8Array] {
  const keys = hkdfSha256(input, salt, info, 2 * keyBytes);
  return [keys.subarray(0, keyBytes), keys.subarray(keyBytes)];
}

export function counterBytes(counter: bigint): Uint8Array {
  const bytes = Buffer.alloc(counterBytesCount);
  bytes.writeBigUInt64BE(counter);
  return bytes;
}

/** The ciphertext of all parts, then its tag. `before` stands in front of them, unsealed. */
export function sealAt(
  key: Uint8Array,
  counter: bigint,
  plain: Uint8Array | readonly Uint8Array[],
  before: Uint8Array = new Uint8Array(),
): Uint8Array {
  const parts = plain instanceof Uint8Array ? [plain] : plain;
  const sealing = createCipheriv(cipher, key, ivOf(counter));
  const frame = Buffer.allocUnsafe(parts.reduce((sum, { length }) => sum + length, before.length + tagBytes));
  frame.set(before);
  let end = before.length;
  for (const part of parts) {
    // Memory for the whole at once costs more than to seal it.
    for (let at = 0; at < part.length; at += sealedAtOnce)
      frame.set(sealing.update(part.subarray(at, at + sealedAtOnce)), end + at);
    end += part.length;
  }
  sealing.final();
  frame.set(sealing.getAuthTag(), end);
  return frame;
}

/** Nothing for whatever this key did not seal at this counter. */
export function openAt(key: Uint8Array, counter: bigint, sealed: Uint8Array): Uint8Array | undefined {
  if (sealed.length < tagBytes) return undefined;
  const opening = createDecipheriv(cipher, key, ivOf(counter), { authTagLength: tagBytes });
  opening.setAuthTag(sealed.subarray(-tagBytes));
  return attempt(() => {
    const plain = opening.update(sealed.subarray(0, -tagBytes));
    // This cipher has nothing left to give: the end only checks the tag. A copy of a large frame would take longer than that.
    opening.final();
    return plain;
  });
}

function ivOf(counter: bigint): Uint8Array {
  return Buffer.concat([Buffer.alloc(ivBytes - counterBytesCount), counterBytes(counter)]);
}
