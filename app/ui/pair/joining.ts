import type { CodeMeaning, TypedCode } from '../../../common/devices/pair-code.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { OutgoingRequest } from '../../../common/records/pairing.ts';
import { fromBase64Url, toBase64Url } from '../foundation/base64-url.ts';
import {
  commitment,
  mac,
  matchCode,
  newKeys,
  openGrant,
  provesCode,
  randomBytes,
  sessionKey,
  signSide,
  transcript,
  verifySide,
} from './pairing-crypto.ts';

const notProved = 'The other device could not prove its identity';
const againMs = 3000;
const patienceMs = 60_000;

/** What the page shows of its request to join. */
export type JoinView = Pick<OutgoingRequest, 'typed' | 'kind' | 'company' | 'person' | 'code' | 'status' | 'reason'>;

/** This browser's one request to join the company whose PC served the page. */
export class Joining {
  #session = '';
  #key: Uint8Array = new Uint8Array();
  #isOver = false;

  constructor(
    private readonly typed: TypedCode,
    private readonly deviceName: string,
    private readonly show: (view: Partial<JoinView>) => void,
  ) {}

  /** Gives the token with which this browser is signed in from then on; nothing when it did not get in. */
  async run(): Promise<string | undefined> {
    try {
      return await this.#join();
    } catch (error) {
      if (!this.#isOver) this.#end('failed', error instanceof Error ? error.message : undefined);
      return undefined;
    }
  }

  async rename(name: string): Promise<void> {
    await post({ kind: 'remoteName', session: this.#session, name, mac: this.#mac('remote-name', name) });
  }

  /** Also as the page goes away. */
  cancel(): void {
    if (this.#isOver || !this.#session) return;
    this.#end('cancelled');
    const message = { kind: 'remoteCancel', session: this.#session, mac: this.#mac('remote-cancel') };
    void post(message, true).catch(() => {});
  }

  async #join(): Promise<string | undefined> {
    const { signing, ephemeral } = newKeys();
    const id = `dev_${Array.from(randomBytes(18), (byte) => (byte % 36).toString(36)).join('')}`;
    const self = { id, name: this.deviceName, kind: 'web', pub: toBase64Url(signing.publicKey), addresses: [] };
    const eph = toBase64Url(ephemeral.publicKey);
    const { code, place } = this.typed;
    const ask = { kind: 'remote1', v: 2, device: self, eph, code };
    // The place is not kept for long.
    const asked = await (place ? post({ ...ask, place }).catch(() => post(ask)) : post(ask));
    const device = asObject(asked.device);
    const commit = asText(asked.commit);
    const meaning: CodeMeaning =
      asked.kind === 'personal' ? { kind: asked.kind, user: Number(asked.user) } : { kind: 'company' };
    if (!provesCode(asked.cert, device.pub, code, meaning)) throw new Error(notProved);

    const theirs = fromBase64Url(asked.eph);
    const t = transcript([device, self], [theirs, ephemeral.publicKey], commit, meaning);
    const key = sessionKey(ephemeral.secretKey, theirs, t);
    const [session, nb] = [asText(asked.session), randomBytes(16)];
    const signed = { session, nb: toBase64Url(nb), sig: signSide(signing.secretKey, t) };
    const revealed = await post({ kind: 'remote2', ...signed });
    const na = fromBase64Url(revealed.na);
    const isTheirs = commitment(theirs, ephemeral.publicKey, na) === commit;
    if (!isTheirs || !verifySide(device.pub, t, revealed.sig)) throw new Error(notProved);

    [this.#session, this.#key] = [session, key];
    const { company, person } = asked;
    this.show({
      status: 'waiting',
      kind: meaning.kind,
      code: matchCode(t, na, nb),
      company: asText(company),
      person: asText(person),
    });
    const answer = await this.#answer();
    if (answer?.status !== 'accepted') return undefined;
    if (answer.mac !== mac(key, 'remote-accept', answer.device, toBase64Url(t))) throw new Error(notProved);
    const token = asText(asObject(asObject(openGrant(key, t, answer.grant)).phone).token);
    if (!token) throw new Error('The other device signed this browser in nowhere');
    this.#end('accepted');
    return token;
  }

  /** Waits for the person's answer. A phone that sleeps meanwhile loses its connection, and asks again. */
  async #answer(): Promise<JsonObject | undefined> {
    for (let heardAt = Date.now(); !this.#isOver; ) {
      const answer = await post({
        kind: 'remote3',
        session: this.#session,
        mac: this.#mac('remote-wait'),
      }).catch(() => undefined);
      if (this.#isOver) return undefined;
      if (answer) heardAt = Date.now();
      if (answer?.status === 'accepted') return answer;
      if (answer?.status === 'declined') return this.#end('declined', asText(answer.reason));
      if (answer && answer.status !== 'pending') return this.#end('expired');
      if (!answer && Date.now() - heardAt > patienceMs) throw new Error('The other device is not reachable any more');
      if (!answer) await new Promise((resolve) => setTimeout(resolve, againMs));
    }
    return undefined;
  }

  #mac(label: string, ...parts: unknown[]): string {
    return mac(this.#key, label, this.#session, ...parts);
  }

  #end(status: JoinView['status'], reason?: string): undefined {
    this.#isOver = true;
    this.show({ status, reason });
  }
}

async function post(message: JsonObject, keepalive = false): Promise<JsonObject> {
  const response = await fetch('/peer/pair', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(message),
    keepalive,
  });
  const answer = asObject(await response.json().catch(() => undefined));
  if (answer.ok === true) return answer;
  throw new Error(asText(asObject(answer.error).message) || 'The other device refused the request');
}
