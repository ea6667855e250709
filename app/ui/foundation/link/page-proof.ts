// The page's side of the line to its runtime. Browsers have no cryptography on plain http, so the page brings its own. On
// the curve that is slow until the browser has compiled it, and would hold up the first screen: there theirs goes first.
import { gcm } from '@noble/ciphers/aes.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { attempt } from '../../../../common/attempt.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asText } from '../../../../common/json.ts';
import { type PageGreeting, pageLineLabel } from '../../../../common/page-line.ts';
import { fromBase64Url, toBase64Url } from '../base64-url.ts';

const keyBytes = 32;
const ivBytes = 12;
const basePoint = Uint8Array.of(9, ...new Uint8Array(keyBytes - 1));
/** What stands before the raw bytes in the DER of an X25519 private key. */
const privateKeyPrefix = Uint8Array.of(48, 46, 2, 1, 0, 48, 5, 6, 3, 43, 101, 110, 4, 34, 4, 32);

/** What both sides seal a line with. Each frame counts once and in its turn. */
export class SealedLine {
  #sent = 0;
  #received = 0;

  constructor(private readonly keys: { send: Uint8Array; receive: Uint8Array }) {}

  seal(text: string): Uint8Array<ArrayBuffer> {
    return new Uint8Array(gcm(this.keys.send, ivOf(this.#sent++)).encrypt(utf8ToBytes(text)));
  }

  /** Nothing for what the runtime did not seal, or not now. */
  open(sealed: Uint8Array): string | undefined {
    const plain = this.openBytes(sealed);
    return plain && new TextDecoder().decode(plain);
  }

  openBytes(sealed: Uint8Array): Uint8Array | undefined {
    const plain = attempt(() => gcm(this.keys.receive, ivOf(this.#received)).decrypt(sealed));
    if (plain) this.#received++;
    return plain;
  }
}

export function newSecret(): string {
  return toBase64Url(crypto.getRandomValues(new Uint8Array(keyBytes)));
}

export async function publicKeyOf(secret: string): Promise<string> {
  return toBase64Url(await agree(fromBase64Url(secret), basePoint));
}

/** One attempt to prove each other, by the page's key or, as long as the runtime doesn't know that, by a token. */
export class PageProof {
  private constructor(
    readonly greeting: PageGreeting,
    private readonly secret: Uint8Array,
    private readonly ephemeral: Uint8Array,
    private readonly tokenHash: Uint8Array,
  ) {}

  static async begin(ownSecret: string, token?: string): Promise<PageProof> {
    const [secret, ephemeral] = [fromBase64Url(ownSecret), crypto.getRandomValues(new Uint8Array(keyBytes))];
    const [key, eph] = await Promise.all([agree(secret, basePoint), agree(ephemeral, basePoint)]);
    const tokenHash = token === undefined ? new Uint8Array() : sha256(utf8ToBytes(token));
    const mark = token === undefined ? {} : { mark: bytesToHex(sha256(utf8ToBytes(bytesToHex(tokenHash)))) };
    return new PageProof({ key: toBase64Url(key), eph: toBase64Url(eph), ...mark }, secret, ephemeral, tokenHash);
  }

  /** Nothing when whoever answers is not the runtime that is meant: the one with that key, or one that knows the token. */
  async judge(answer: JsonObject, runtimeKey?: string): Promise<{ line: SealedLine; runtimeKey: string } | undefined> {
    const given = asText(answer.key);
    if (runtimeKey !== undefined && given !== runtimeKey) return undefined;
    try {
      const line = await this.#lineTo(fromBase64Url(given), fromBase64Url(asText(answer.eph)));
      return line.open(fromBase64Url(asText(answer.proof))) === '' ? { line, runtimeKey: given } : undefined;
    } catch {
      return undefined;
    }
  }

  async #lineTo(runtime: Uint8Array, theirs: Uint8Array): Promise<SealedLine> {
    const { key, eph } = this.greeting;
    const agreed = await Promise.all([
      agree(this.ephemeral, theirs),
      agree(this.ephemeral, runtime),
      agree(this.secret, theirs),
    ]);
    const shown = [fromBase64Url(key), fromBase64Url(eph), runtime, theirs];
    const salt = sha256(concatBytes(utf8ToBytes(pageLineLabel), ...shown));
    const keys = hkdf(sha256, concatBytes(...agreed, this.tokenHash), salt, utf8ToBytes(pageLineLabel), 2 * keyBytes);
    return new SealedLine({ send: keys.subarray(0, keyBytes), receive: keys.subarray(keyBytes) });
  }
}

/** Fails for the keys whose secret anybody knows. */
async function agree(secret: Uint8Array, theirs: Uint8Array): Promise<Uint8Array> {
  return (await agreeByBrowser(secret, theirs).catch(() => undefined)) ?? x25519.getSharedSecret(secret, theirs);
}

/** Fails where the browser has no cryptography, or doesn't know this curve. */
async function agreeByBrowser(secret: Uint8Array, theirs: Uint8Array): Promise<Uint8Array> {
  const [own, other] = await Promise.all([
    crypto.subtle.importKey('pkcs8', concatBytes(privateKeyPrefix, secret), 'X25519', false, ['deriveBits']),
    crypto.subtle.importKey('raw', new Uint8Array(theirs), 'X25519', false, []),
  ]);
  return new Uint8Array(await crypto.subtle.deriveBits({ name: 'X25519', public: other }, own, 8 * keyBytes));
}

function ivOf(counter: number): Uint8Array {
  const iv = new Uint8Array(ivBytes);
  new DataView(iv.buffer).setBigUint64(ivBytes - 8, BigInt(counter));
  return iv;
}
