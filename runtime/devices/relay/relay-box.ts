// What devices say to each other through the meeting server is sealed between the two: the server only carries it.
import { attempt } from '../../../common/attempt.ts';
import { tryParseJson } from '../../../common/json.ts';
import { fromBase64Url, toBase64Url } from '../../../machine/encodings.ts';
import { verifySignature } from '../../storage/devices/keys.ts';
import { type Ephemeral, newEphemeral, openAt, sealAt, sharedSecret, twoKeys } from '../link/agreement.ts';
import { isPublicKey } from '../mesh/device-info.ts';

export const requestLabel = 'ot-relay-pair-v1';
export const tunnelLabel = 'ot-relay-tunnel-v1';

const maxSignatureChars = 128;
const maxSealedChars = 22_000;
const tagBytes = 16;

/** What others seal to this device, for as long as the device keeps the key. */
export interface RelayBox extends Ephemeral {
  /** The public key, as it is announced. */
  pub: string;
}

interface CipherKeys {
  send: Uint8Array;
  receive: Uint8Array;
}

/** Opens what the other side sealed, in the same order. */
export class LinkCipher {
  #sent = 0n;
  #received = 0n;

  constructor(private readonly keys: CipherKeys) {}

  seal(plain: Uint8Array): Uint8Array {
    return sealAt(this.keys.send, this.#sent++, plain);
  }

  open(sealed: Uint8Array): Uint8Array | undefined {
    return sealed.length < tagBytes ? undefined : openAt(this.keys.receive, this.#received++, sealed);
  }
}

export function newRelayBox(): RelayBox {
  const pair = newEphemeral();
  return { ...pair, pub: toBase64Url(pair.publicKey) };
}

export function helloText(challenge: string): string {
  return `ot-relay-v1|hello|${challenge}`;
}

export function boxText(box: string): string {
  return `ot-relay-v1|box|${box}`;
}

export function tunnelText(e: string, ownerBox: string): string {
  return `ot-relay-v1|tunnel|${e}|${ownerBox}`;
}

export function isSignedBy(deviceKey: string, text: string, signature: unknown): boolean {
  if (typeof signature !== 'string' || signature.length > maxSignatureChars) return false;
  return attempt(() => verifySignature(fromBase64Url(deviceKey), Buffer.from(text), fromBase64Url(signature))) ?? false;
}

/** The device says itself that this box key is its own. */
export function boxVouched(deviceKey: string, box: unknown, boxSig: unknown): box is string {
  return isPublicKey(box) && isSignedBy(deviceKey, boxText(box), boxSig);
}

/** For who turns to the owner of a box. `e` lets the owner come to the same keys. */
export function openBox(ownerBox: string, label: string): { e: string; cipher: LinkCipher } {
  const { privateKey, publicKey } = newEphemeral();
  const owner = fromBase64Url(ownerBox);
  const secret = sharedSecret(privateKey, owner);
  const [toOwner, toOpener] = twoKeys(secret, Buffer.concat([publicKey, owner]), label);
  return { e: toBase64Url(publicKey), cipher: new LinkCipher({ send: toOwner, receive: toOpener }) };
}

/** Nothing for an `e` that agrees on no secret. The same `e` gives the same keys: it must be used only once. */
export function ownerBox({ privateKey, publicKey }: Ephemeral, e: string, label: string): LinkCipher | undefined {
  return attempt(() => {
    const opener = fromBase64Url(e);
    const secret = sharedSecret(privateKey, opener);
    const [toOwner, toOpener] = twoKeys(secret, Buffer.concat([opener, publicKey]), label);
    return new LinkCipher({ send: toOpener, receive: toOwner });
  });
}

export function sealJson(cipher: LinkCipher, value: unknown): string {
  const text = toBase64Url(cipher.seal(Buffer.from(JSON.stringify(value))));
  if (text.length > maxSealedChars) throw new Error('Too large for the meeting server.');
  return text;
}

export function openJson(cipher: LinkCipher, text: unknown): unknown {
  if (typeof text !== 'string' || text.length > maxSealedChars) return undefined;
  const plain = attempt(() => cipher.open(fromBase64Url(text)));
  return plain && tryParseJson(Buffer.from(plain).toString());
}
