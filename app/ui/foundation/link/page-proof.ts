// The page's side of the line to its runtime. Browsers have no cryptography on plain http, so the page brings its own.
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
    const plain = attempt(() => gcm(this.keys.receive, ivOf(this.#received)).decrypt(sealed));
    if (!plain) return undefined;
    this.#received++;
    return new TextDecoder().decode(plain);
  }
}

export function newSecret(): string {
  return toBase64Url(crypto.getRandomValues(new Uint8Array(keyBytes)));
}

/** One attempt to prove each other, by the page's key or, as long as the runtime doesn't know that, by a token. */
export class PageProof {
  readonly greeting: PageGreeting;
  readonly #secret: Uint8Array;
  readonly #ephemeral = crypto.getRandomValues(new Uint8Array(keyBytes));
  readonly #tokenHash: Uint8Array;

  constructor(secret: string, token?: string) {
    this.#secret = fromBase64Url(secret);
    this.#tokenHash = token === undefined ? new Uint8Array() : sha256(utf8ToBytes(token));
    this.greeting = {
      key: toBase64Url(agree(this.#secret, basePoint)),
      eph: toBase64Url(agree(this.#ephemeral, basePoint)),
      ...(token !== undefined && { mark: bytesToHex(sha256(utf8ToBytes(bytesToHex(this.#tokenHash)))) }),
    };
  }

  /** Nothing when whoever answers is not the runtime that is meant: the one with that key, or one that knows the token. */
  judge(answer: JsonObject, runtimeKey?: string): { line: SealedLine; runtimeKey: string } | undefined {
    const given = asText(answer.key);
    if (runtimeKey !== undefined && given !== runtimeKey) return undefined;
    const line = attempt(() => this.#lineTo(fromBase64Url(given), fromBase64Url(asText(answer.eph))));
    return line?.open(fromBase64Url(asText(answer.proof))) === '' ? { line, runtimeKey: given } : undefined;
  }

  #lineTo(runtime: Uint8Array, theirs: Uint8Array): SealedLine {
    const { key, eph } = this.greeting;
    const agreed = [agree(this.#ephemeral, theirs), agree(this.#ephemeral, runtime), agree(this.#secret, theirs)];
    const shown = [fromBase64Url(key), fromBase64Url(eph), runtime, theirs];
    const salt = sha256(concatBytes(utf8ToBytes(pageLineLabel), ...shown));
    const keys = hkdf(sha256, concatBytes(...agreed, this.#tokenHash), salt, utf8ToBytes(pageLineLabel), 2 * keyBytes);
    return new SealedLine({ send: keys.subarray(0, keyBytes), receive: keys.subarray(keyBytes) });
  }
}

/** Fails for the keys whose secret anybody knows. */
function agree(secret: Uint8Array, theirs: Uint8Array): Uint8Array {
  return x25519.getSharedSecret(secret, theirs);
}

function ivOf(counter: number): Uint8Array {
  const iv = new Uint8Array(ivBytes);
  new DataView(iv.buffer).setBigUint64(ivBytes - 8, BigInt(counter));
  return iv;
}
