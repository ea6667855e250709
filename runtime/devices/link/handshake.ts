// The three frames with which two devices meet: the dialler's hello, the listener's welcome, and the dialler's proof.
import { createHash } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { fromBase64Url, toBase64Url } from '../../../machine/encodings.ts';
import { type Ephemeral, twoKeys } from './agreement.ts';

export const linkProtocol = 4;
export const helloVersion = 1;
export const maxRows = 3;

const label = 'ot-peer-v1';
const maxKeyChars = 100;
const appPattern = /^v?\d{1,4}\.\d{1,4}\.\d{1,6}[0-9A-Za-z.+-]{0,40}$/;

/** What the handshake needs of this device. */
export interface LinkSigner {
  deviceId: string;
  publicKey: Uint8Array;
  sign(data: Uint8Array): Uint8Array;
  /** The version of the app here. */
  app?: string;
  /** The signed device rows of this device's company. */
  rows?: readonly JsonObject[];
}

export interface PeerVersion {
  /** The level of its link protocol. */
  p: number;
  app?: string;
}

export interface LinkKeys {
  /** What both sides sign. */
  hash: Uint8Array;
  toListener: Uint8Array;
  toDialler: Uint8Array;
}

interface Side {
  publicKey: Uint8Array;
  ephemeral: Uint8Array;
}

const fieldBytes = { pub: 32, eph: 32, n: 16, sig: 64 };

export function keyField(fields: JsonObject, name: keyof typeof fieldBytes): Uint8Array {
  const shown = name === 'n' ? 'nonce' : name;
  const text = fields[name];
  if (typeof text !== 'string' || text.length > maxKeyChars) throw new Error(`Handshake: missing ${shown}`);
  const bytes = attempt(() => fromBase64Url(text));
  // Each key has one spelling: a removed device must not come back under another.
  if (bytes?.length !== fieldBytes[name] || toBase64Url(bytes) !== text) throw new Error(`Handshake: invalid ${shown}`);
  return bytes;
}

export function introduction({ deviceId, publicKey, app }: LinkSigner, { publicKey: ephemeral }: Ephemeral) {
  return dropUndefined({
    p: linkProtocol,
    app: app && appPattern.test(app) ? app : undefined,
    id: deviceId,
    pub: toBase64Url(publicKey),
    eph: toBase64Url(ephemeral),
  });
}

export function versionIn({ p, app }: JsonObject): PeerVersion {
  const isLevel = typeof p === 'number' && Number.isInteger(p) && p >= 1 && p <= 999;
  return dropUndefined({
    p: isLevel ? p : 1,
    app: typeof app === 'string' && appPattern.test(app) ? app : undefined,
  });
}

/** Both sides come to the same keys, bound to every key that was shown. */
export function linkKeys(secret: Uint8Array, dialler: Side, nonce: Uint8Array, listener: Side): LinkKeys {
  const hash = createHash('sha256')
    .update(label)
    .update(dialler.publicKey)
    .update(dialler.ephemeral)
    .update(nonce)
    .update(listener.publicKey)
    .update(listener.ephemeral)
    .digest();
  const [toListener, toDialler] = twoKeys(secret, hash, `${label} keys`);
  return { hash, toListener, toDialler };
}

/** What a side signs over the hash. */
export function proof(side: 'server' | 'client', { hash }: LinkKeys): Uint8Array {
  return Buffer.concat([Buffer.from(side), hash]);
}
