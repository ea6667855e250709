import { createCipheriv, createECDH, createHmac, randomBytes } from 'node:crypto';

const recordBytes = 4096;
const headerBytes = 86;
const tagBytes = 16;
const maxPayloadBytes = recordBytes - headerBytes - tagBytes - 1;

/** What a test fixes, to get the same bytes again. */
interface Chosen {
  privateKey?: Uint8Array;
  salt?: Uint8Array;
}

/** A message that only the subscribed browser reads (RFC 8291), as one record of "aes128gcm" (RFC 8188). */
export function encryptPush(
  payload: Uint8Array,
  { p256dh, auth }: { p256dh: Uint8Array; auth: Uint8Array },
  { privateKey, salt = randomBytes(16) }: Chosen = {},
): Buffer {
  if (p256dh.length !== 65 || p256dh[0] !== 4) throw new Error('Invalid p256dh key');
  if (auth.length !== 16) throw new Error('Invalid auth secret');
  if (payload.length > maxPayloadBytes) throw new Error('Push payload too large');
  const ours = createECDH('prime256v1');
  if (privateKey) ours.setPrivateKey(privateKey);
  else ours.generateKeys();
  const publicKey = ours.getPublicKey();

  const shared = hmac(auth, ours.computeSecret(p256dh));
  const input = hmac(shared, Buffer.from('WebPush: info\0'), p256dh, publicKey, Buffer.of(1));
  const secret = hmac(salt, input);
  const key = hmac(secret, Buffer.from('Content-Encoding: aes128gcm\0\u0001')).subarray(0, 16);
  const nonce = hmac(secret, Buffer.from('Content-Encoding: nonce\0\u0001')).subarray(0, 12);

  const cipher = createCipheriv('aes-128-gcm', key, nonce);
  const endOfRecord = Buffer.of(2);
  const sealed = [cipher.update(payload), cipher.update(endOfRecord), cipher.final(), cipher.getAuthTag()];
  const sizes = Buffer.alloc(5);
  sizes.writeUInt32BE(recordBytes);
  sizes[4] = publicKey.length;
  return Buffer.concat([salt, sizes, publicKey, ...sealed]);
}

function hmac(key: Uint8Array, ...data: Uint8Array[]): Buffer {
  const hash = createHmac('sha256', key);
  for (const part of data) hash.update(part);
  return hash.digest();
}
