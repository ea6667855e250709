import { attempt } from '../../../common/attempt.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import type { DiscoveryHello } from '../discovery/lan-discovery.ts';
import { isPublicKey } from '../mesh/device-info.ts';
import type { PairingService } from '../pairing/pairing-service.ts';
import { type FoundDevice, type RelayClient, UndeliveredError } from './relay-client.ts';

const wellKnownMs = 5 * secondMs;
const maxNameChars = 60;
const kinds = ['remote1', 'remote2', 'remote3', 'remoteCancel', 'remoteName'];
export const relayScheme = 'relay:';

interface Parts {
  client: Pick<RelayClient, 'find' | 'request'>;
  pairing: Pick<PairingService, 'findable' | 'wellKnown' | 'handle'>;
}

/** Joining a company whose devices only the meeting server reaches. */
export class RelayRequests {
  /** Of the devices that were found: where to seal a request to, and the code that finds them again. */
  readonly #found = new Map<string, { box: string; code: string }>();

  constructor(private readonly parts: Parts) {}

  async find(code: string, signal?: AbortSignal): Promise<DiscoveryHello[]> {
    const found = (await this.parts.client.find(code, signal)).filter(({ cert }) => cert);
    for (const { fingerprint, box } of found) this.#found.set(fingerprint, { box, code });
    const answers = await Promise.all(found.map((device) => this.#introduction(device, signal)));
    return answers.flatMap((answer) => answer ?? []);
  }

  async post(
    address: string,
    body: JsonObject,
    options: { timeoutMs: number; signal?: AbortSignal },
  ): Promise<JsonObject> {
    const fingerprint = address.slice(relayScheme.length);
    const { client } = this.parts;
    const box = this.#found.get(fingerprint)?.box;
    if (!box) throwUnavailable('The other PC is not at the meeting server.');
    const request = { op: 'pair', body };
    try {
      return asObject(await client.request(fingerprint, box, request, options));
    } catch (error) {
      if (!(error instanceof UndeliveredError) || error.why !== 'stale') throw error;
      // It has started again since, with a new box.
      const renewed = await this.#findAgain(fingerprint, options.signal);
      if (!renewed) throw error;
      return asObject(await client.request(fingerprint, renewed, request, options));
    }
  }

  /** `from` is the fingerprint that the sender claims. */
  async answer(from: string, request: unknown, source = 'unknown'): Promise<unknown> {
    const { pairing } = this.parts;
    if (!pairing.findable()) return refusal('forbidden', 'This PC does not accept connection requests.');
    const { op, body } = asObject(request);
    if (op === 'wellKnown') {
      const { deviceId, name, fingerprint } = pairing.wellKnown();
      return { ok: true, deviceId, name, fingerprint };
    }
    if (op !== 'pair' || !isPlainObject(body) || !kinds.includes(asText(body.kind)))
      return refusal('bad_request', 'Not a connect request.');
    if (body.kind === 'remote1' && fingerprintIn(body) !== from)
      return refusal('bad_request', 'The request does not come from the PC it names.');
    return (await pairing.handle(body, { address: `${relayScheme}${source}` })).body;
  }

  async #introduction(device: FoundDevice, signal?: AbortSignal): Promise<DiscoveryHello | undefined> {
    const { fingerprint, publicKey: pub, box, cert, as } = device;
    const answer = await this.parts.client
      .request(fingerprint, box, { op: 'wellKnown' }, { timeoutMs: wellKnownMs, signal })
      .then(asObject, () => ({}) as JsonObject);
    const { deviceId, name } = answer;
    const isIt = answer.ok === true && answer.fingerprint === fingerprint;
    if (!isIt || typeof deviceId !== 'string' || !/^dev_[0-9a-z]{10,40}$/.test(deviceId)) return undefined;
    const addresses = [`${relayScheme}${fingerprint}`];
    const shown = firstChars(asText(name), maxNameChars);
    return { deviceId, name: shown, fingerprint, pub, addresses, cert, users: as === undefined ? [] : [as] };
  }

  async #findAgain(fingerprint: string, signal?: AbortSignal): Promise<string | undefined> {
    const code = this.#found.get(fingerprint)?.code;
    if (!code) return undefined;
    const box = (await this.parts.client.find(code, signal)).find((device) => device.fingerprint === fingerprint)?.box;
    if (box) this.#found.set(fingerprint, { box, code });
    return box;
  }
}

function fingerprintIn({ device }: JsonObject): string | undefined {
  const { pub } = asObject(device);
  return isPublicKey(pub) ? attempt(() => sha256Hex(fromBase64Url(pub))) : undefined;
}

function refusal(code: string, message: string) {
  return { ok: false, error: { code, message } };
}
