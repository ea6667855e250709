import { OstrelError, throwBadRequest } from '../errors.ts';
import { keyText } from './page-receiver.ts';

// A sealed report: the magic, the sender's key for this one report, the nonce, and the ciphertext with its tag.
const magic = new TextEncoder().encode('OTB1');
const nonceAt = magic.length + 32;
const headerBytes = nonceAt + 12;
const tagBytes = 16;

/** What sealing adds to a report's bytes. */
export const sealOverhead = headerBytes + tagBytes;

const x25519 = { name: 'X25519' };
const purpose = new TextEncoder().encode('ostrel-feedback v1');
/** The fixed start of a raw X25519 private key in its PKCS #8 form (RFC 8410). */
const pkcs8Start = [0x30, 0x2e, 2, 1, 0, 0x30, 5, 6, 3, 0x2b, 0x65, 0x6e, 4, 0x22, 4, 0x20];

type Bytes = Uint8Array<ArrayBuffer>;

interface Halves {
  privateKey: CryptoKey;
  publicKey: CryptoKey;
}

/** Anyone can seal; only the holder of the team's private key can open. */
export async function sealReport(teamKey: string, report: Bytes): Promise<Bytes> {
  const team = await importPublicKey(teamKey);
  const own = (await crypto.subtle.generateKey(x25519, true, ['deriveBits'])) as CryptoKeyPair;
  const [sender, receiver] = [await rawKey(own.publicKey), await rawKey(team)];
  const key = await messageKey({ privateKey: own.privateKey, publicKey: team }, sender, receiver).catch(badPublicKey);
  const iv = crypto.getRandomValues(new Uint8Array(headerBytes - nonceAt));
  const ciphertext = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, report);
  return joined(magic, sender, iv, new Uint8Array(ciphertext));
}

/** Whoever cannot open a report does not hear why. */
export async function openSealed(teamPrivateKey: string, sealed: Bytes): Promise<Bytes> {
  const { privateKey, publicText } = await importPrivateKey(teamPrivateKey);
  try {
    if (sealed.length < sealOverhead || magic.some((byte, at) => sealed[at] !== byte)) throw new Error('No report.');
    const sender = sealed.subarray(magic.length, nonceAt);
    const receiver = await rawKey(await importPublicKey(publicText));
    const publicKey = await crypto.subtle.importKey('raw', sender, x25519, true, []);
    const key = await messageKey({ privateKey, publicKey }, sender, receiver);
    const iv = sealed.subarray(nonceAt, headerBytes);
    return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed.subarray(headerBytes)));
  } catch {
    throwBadRequest('This report could not be opened: it is damaged or sealed for another key.');
  }
}

export async function newTeamKeyPair(): Promise<{ publicKey: string; privateKey: string }> {
  const secret = crypto.getRandomValues(new Uint8Array(32));
  const privateKey = btoa(String.fromCharCode(...secret))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replace('=', '');
  return { publicKey: await teamPublicKey(privateKey), privateKey };
}

export async function teamPublicKey(teamPrivateKey: string): Promise<string> {
  return (await importPrivateKey(teamPrivateKey)).publicText;
}

async function importPublicKey(text: string): Promise<CryptoKey> {
  if (!keyText.test(text)) badPublicKey();
  return crypto.subtle.importKey('jwk', { kty: 'OKP', crv: 'X25519', x: text }, x25519, true, []).catch(badPublicKey);
}

async function importPrivateKey(text: string): Promise<{ privateKey: CryptoKey; publicText: string }> {
  if (!keyText.test(text)) badPrivateKey();
  const secret = Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), (char) => char.charCodeAt(0));
  const form = joined(Uint8Array.from(pkcs8Start), secret);
  const privateKey = await crypto.subtle.importKey('pkcs8', form, x25519, true, ['deriveBits']).catch(badPrivateKey);
  const { x = '' } = await crypto.subtle.exportKey('jwk', privateKey);
  return { privateKey, publicText: x };
}

/** Both sides come to the same key: each has its own private half and the other's public one. */
async function messageKey({ privateKey, publicKey }: Halves, sender: Bytes, receiver: Bytes): Promise<CryptoKey> {
  const shared = await crypto.subtle.deriveBits({ ...x25519, public: publicKey }, privateKey, 256);
  const material = await crypto.subtle.importKey('raw', shared, 'HKDF', false, ['deriveKey']);
  const derivation = { name: 'HKDF', hash: 'SHA-256', salt: joined(sender, receiver), info: purpose };
  return crypto.subtle.deriveKey(derivation, material, { name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
}

async function rawKey(key: CryptoKey): Promise<Bytes> {
  return new Uint8Array(await crypto.subtle.exportKey('raw', key));
}

function joined(...parts: Bytes[]): Bytes {
  const whole = new Uint8Array(parts.reduce((size, part) => size + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

function badPublicKey(): never {
  throw new OstrelError('bad_request', 'The public key is not a 32-byte base64url X25519 key.');
}

function badPrivateKey(): never {
  throw new OstrelError('bad_request', 'The private key is not a 32-byte base64url X25519 key.');
}
