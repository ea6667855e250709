import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign, verify } from 'node:crypto';

const rawKeyBytes = 32;
/** What stands before the raw bytes in the DER of an Ed25519 public key. */
const publicKeyPrefix = Buffer.from('302a300506032b6570032100', 'hex');

export function newKeyPair(): { publicKey: KeyObject; privateKey: KeyObject } {
  return generateKeyPairSync('ed25519');
}

export function rawPublicKey(key: KeyObject): Uint8Array {
  return key.export({ type: 'spki', format: 'der' }).subarray(-rawKeyBytes);
}

/** The text is the key itself: seal it before it is stored. */
export function exportPrivateKey(key: KeyObject): string {
  return key.export({ type: 'pkcs8', format: 'der' }).toString('base64');
}

export function importPrivateKey(text: string): KeyObject {
  return createPrivateKey({ key: Buffer.from(text, 'base64'), type: 'pkcs8', format: 'der' });
}

export function signData(privateKey: KeyObject, data: Uint8Array): Uint8Array {
  return sign(null, data, privateKey);
}

/** False on any failure, a malformed key or signature included. */
export function verifySignature(rawKey: Uint8Array, data: Uint8Array, signature: Uint8Array): boolean {
  try {
    return verify(null, data, importPublicKey(rawKey), signature);
  } catch {
    return false;
  }
}

function importPublicKey(rawKey: Uint8Array): KeyObject {
  if (rawKey.length !== rawKeyBytes) throw new Error('Invalid Ed25519 public key');
  return createPublicKey({ key: Buffer.concat([publicKeyPrefix, rawKey]), type: 'spki', format: 'der' });
}
