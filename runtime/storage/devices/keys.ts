import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign, verify } from 'node:crypto';

const rawKeyBytes = 32;
/** What stands before the raw bytes in the DER of an Ed25519 public key. */
const publicKeyPrefix = Buffer.from('302a300506032b6570032100', 'hex');

/**
 * Node.js stops for good when it clears away the work of making a key just while that key is exported as JWK. So new keys
 * leave by the functions below.
 */
export function newKeyPair(): { publicKey: KeyObject; privateKey: KeyObject } {
  return generateKeyPairSync('ed25519');
}

export function rawPrivateKey(key: KeyObject): Uint8Array {
  return key.export({ type: 'pkcs8', format: 'der' }).subarray(-rawKeyBytes);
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

/** Under these, one fixed signature holds for any text. The sign bit is left out. */
const weakKeys = [
  '0000000000000000000000000000000000000000000000000000000000000000',
  '0100000000000000000000000000000000000000000000000000000000000000',
  '26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05',
  'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a',
  'ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f',
  'edffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f',
  'eeffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f',
];

function isWeak(rawKey: Uint8Array): boolean {
  const bytes = Buffer.from(rawKey);
  bytes[rawKeyBytes - 1] = (bytes.at(-1) ?? 0) & 0x7f;
  return weakKeys.includes(bytes.toString('hex'));
}

function importPublicKey(rawKey: Uint8Array): KeyObject {
  if (rawKey.length !== rawKeyBytes || isWeak(rawKey)) throw new Error('Invalid Ed25519 public key');
  return createPublicKey({ key: Buffer.concat([publicKeyPrefix, rawKey]), type: 'spki', format: 'der' });
}
