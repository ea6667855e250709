// The runtime's side of the line to a page. Each proves itself to the other before it is told anything: the page by its
// key, or by a token that neither sends, and the runtime by its own key, which the page knows from its first sign-in.
//
// What this cannot keep out: whoever answers in the runtime's place while a page is loaded, or while the browser looks for a newer
// service worker (over http in the network, or on this port while the runtime is off), serves code of their own, which may use the
// browser's key. The browser asks for that worker past the one it has, so no code of ours could refuse it. So a sealed line over
// plain http counts as not secure, and a key that ever came over one never does again (`TokenChecks`).
import { createHash, createPrivateKey, createPublicKey } from 'node:crypto';
import type { JsonObject } from '../../../../common/json.ts';
import { pageLineLabel } from '../../../../common/page-line.ts';
import { toBase64Url } from '../../../../machine/encodings.ts';
import type { DeviceIdentity } from '../../../devices/device-identity.ts';
import {
  type Ephemeral,
  newEphemeral,
  openAt,
  sealAt,
  sharedSecret,
  twoKeys,
} from '../../../devices/link/agreement.ts';
import { bytesOf } from '../../../devices/pairing/pairing-crypto.ts';
import { ProvenKey } from '../../../storage/devices/token-rows.ts';

/** What stands before the raw bytes in the DER of an X25519 private key. */
const privateKeyPrefix = Buffer.from('302e020100300506032b656e04220420', 'hex');
const keyBytes = 32;

/** Seals and opens the frames of one line. Each counts once and in its turn. */
export class PageLine {
  /** The page is on another device, and has said that it reads gzipped frames. */
  readsGzip = false;
  #sent = 0n;
  #received = 0n;

  constructor(private readonly keys: { send: Uint8Array; receive: Uint8Array }) {}

  seal(plain: Uint8Array): Uint8Array {
    return sealAt(this.keys.send, this.#sent++, plain);
  }

  /** Nothing for what the page did not seal, or not now. */
  open(sealed: Uint8Array): string | undefined {
    const plain = openAt(this.keys.receive, this.#received, sealed);
    if (!plain) return undefined;
    this.#received++;
    return Buffer.from(plain.buffer, plain.byteOffset, plain.length).toString();
  }
}

/** Made of the device's identity, and lasts beyond a new one of the same PC. Nothing else is ever signed that begins with this label. */
export function pageLineKey(identity: Pick<DeviceIdentity, 'signForPages'>): Ephemeral {
  const seed = createHash('sha256')
    .update(identity.signForPages(Buffer.from(`${pageLineLabel} runtime`)))
    .digest();
  const privateKey = createPrivateKey({ key: Buffer.concat([privateKeyPrefix, seed]), type: 'pkcs8', format: 'der' });
  const spki = createPublicKey(privateKey).export({ type: 'spki', format: 'der' });
  return { privateKey, publicKey: spki.subarray(-keyBytes) };
}

/**
 * Answers the first frame of a page. `secretOf` gives the hash of the token whose mark the page shows. The key counts as
 * proved once the line has opened a frame of the page.
 */
export function meetPage(
  own: Ephemeral,
  { key, eph, mark }: JsonObject,
  secretOf: (mark: unknown) => string | undefined,
): { answer: JsonObject; line: PageLine; key: ProvenKey } | undefined {
  const [pageKey, theirs] = [bytesOf(key), bytesOf(eph)];
  const secret = mark === undefined ? '' : secretOf(mark);
  if (!pageKey || !theirs || secret === undefined) return undefined;
  const ephemeral = newEphemeral();
  const shown = [pageKey, theirs, own.publicKey, ephemeral.publicKey];
  const agreed = [
    sharedSecret(ephemeral.privateKey, theirs),
    sharedSecret(own.privateKey, theirs),
    sharedSecret(ephemeral.privateKey, pageKey),
    Buffer.from(secret, 'hex'),
  ];
  const salt = createHash('sha256')
    .update(Buffer.concat([Buffer.from(pageLineLabel), ...shown]))
    .digest();
  const [receive, send] = twoKeys(Buffer.concat(agreed), salt, pageLineLabel);
  const line = new PageLine({ send, receive });
  const proof = toBase64Url(line.seal(new Uint8Array()));
  const answer = { key: toBase64Url(own.publicKey), eph: toBase64Url(ephemeral.publicKey), proof };
  return { answer, line, key: new ProvenKey(toBase64Url(pageKey)) };
}
