import { join } from 'node:path';
import { asObject, asObjects, asText } from '../../../common/json.ts';
import { systemClock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import type { Log } from '../../../machine/log/log.ts';
import { importPrivateKey, signData, verifySignature } from '../../storage/devices/keys.ts';
import { isPublicKey } from '../mesh/device-info.ts';
import { OwnBox } from '../relay/own-box.ts';
import { RelayClient } from '../relay/relay-client.ts';

/** Clocks of two devices differ. */
const maxAgeMs = 10 * minuteMs;
const silent: Log = { debug() {}, info() {}, warn() {}, error() {} };

/** A closed company at the meeting server, as `wake.json` describes it. */
export class SleepingPc {
  #box = new OwnBox();
  readonly #nonces = new Set<string>();

  private constructor(
    private readonly file: string,
    private readonly fingerprint: string,
    private readonly wake: () => void,
  ) {}

  /** Nothing where nobody may wake the company. */
  static of(dataDir: string, wake: () => void): SleepingPc | undefined {
    const file = join(dataDir, 'wake.json');
    const { relay, key } = asObject(readJsonFile(file));
    const { pub, pkcs8 } = asObject(key);
    if (typeof relay !== 'string' || !isPublicKey(pub) || typeof pkcs8 !== 'string') return undefined;
    const publicKey = fromBase64Url(pub);
    const pc = new SleepingPc(file, sha256Hex(publicKey), wake);
    const privateKey = importPrivateKey(pkcs8);
    const client = new RelayClient({
      identity: { publicKey, sign: (data) => signData(privateKey, data) },
      log: silent,
      clock: systemClock,
      newBox: () => (pc.#box = new OwnBox()),
      events: { changed() {}, presence() {}, incoming() {}, pair: async (_, request) => ({ ok: pc.#hear(request) }) },
    });
    client.setPeers([], true);
    client.configure(relay);
    return pc;
  }

  /** The file goes when the person turns waking off. */
  mayWake(): boolean {
    return this.#pins().length > 0;
  }

  #hear(request: unknown): boolean {
    const { op, at, nonce, sig } = asObject(request);
    if (op !== 'wake' || typeof at !== 'number' || Math.abs(Date.now() - at) > maxAgeMs) return false;
    if (typeof nonce !== 'string' || this.#nonces.has(nonce)) return false;
    const signed = Buffer.from(`ot-wake-v1|${this.fingerprint}|${this.#box.pub}|${at}|${nonce}`);
    const signature = fromBase64Url(asText(sig));
    if (!this.#pins().some((pub) => verifySignature(fromBase64Url(pub), signed, signature))) return false;
    this.#nonces.add(nonce);
    this.wake();
    return true;
  }

  #pins(): string[] {
    return asObjects(asObject(readJsonFile(this.file)).pins).flatMap(({ pub }) => (isPublicKey(pub) ? [pub] : []));
  }
}
