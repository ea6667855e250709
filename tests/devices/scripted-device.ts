import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  randomBytes,
  sign,
} from 'node:crypto';
import { once } from 'node:events';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import { WebSocket } from 'ws';
import { canonicalJson } from '../../common/canonical-json.ts';

// Speaks the protocols between devices by itself, with none of the runtime's code: what it agrees on with a runtime, a
// device of another version does too. It also says whatever a test has it say.

type Json = Record<string, unknown>;

export const b64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');
export const bytes = (text: unknown) => Buffer.from(String(text), 'base64url');
const sha = (...parts: Uint8Array[]) => createHash('sha256').update(Buffer.concat(parts)).digest();
export const hkdf = (secret: Uint8Array, salt: Uint8Array, info: string, length: number) =>
  Buffer.from(hkdfSync('sha256', secret, salt, info, length));
export const lengthsFirst = (...parts: (string | Uint8Array)[]) =>
  sha(...parts.flatMap((part) => [Buffer.from(`${Buffer.from(part as string).length}:`), Buffer.from(part as string)]));

export function keyPair(type: 'ed25519' | 'x25519') {
  const pair = type === 'x25519' ? generateKeyPairSync('x25519') : generateKeyPairSync('ed25519');
  return { secret: pair.privateKey, raw: pair.publicKey.export({ type: 'spki', format: 'der' }).subarray(-32) };
}

export function agree(secret: KeyObject, theirs: Uint8Array): Buffer {
  const der = Buffer.concat([Buffer.from('302a300506032b656e032100', 'hex'), theirs]);
  return diffieHellman({ privateKey: secret, publicKey: createPublicKey({ key: der, type: 'spki', format: 'der' }) });
}

function counterIv(counter: number): Buffer {
  const iv = Buffer.alloc(12);
  iv.writeBigUInt64BE(BigInt(counter), 4);
  return iv;
}

export function open(key: Uint8Array, counter: number, sealed: Buffer): unknown {
  const cipher = createDecipheriv('aes-256-gcm', key, counterIv(counter)).setAuthTag(sealed.subarray(-16));
  return JSON.parse(Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]).toString());
}

export function seal(key: Uint8Array, counter: number, text: string): Buffer {
  const cipher = createCipheriv('aes-256-gcm', key, counterIv(counter));
  const head = counterIv(counter).subarray(4);
  return Buffer.concat([head, cipher.update(text), cipher.final(), cipher.getAuthTag()]);
}

/** A request to join that this device has made. */
export interface Asked {
  session: string;
  /** The four digits. */
  code: string;
  mac(label: string, ...parts: unknown[]): string;
  grantKey: Buffer;
}

export class ScriptedDevice {
  readonly keys = keyPair('ed25519');
  readonly pub = b64(this.keys.raw);

  constructor(
    /** The other's door for devices. */
    readonly url: string,
    readonly id = `dev_${randomBytes(8).toString('hex')}`,
    readonly kind: 'pc' | 'phone' = 'pc',
    /** Where its requests come from. */
    readonly from?: string,
  ) {}

  sign(data: Uint8Array | string): string {
    return b64(sign(null, Buffer.from(data as string), this.keys.secret));
  }

  async post(message: Json): Promise<Json> {
    const headers = { 'content-type': 'application/json' };
    const sent = request(`${this.url}/peer/pair`, { method: 'POST', headers, localAddress: this.from });
    const [response] = await once(sent.end(JSON.stringify(message)), 'response');
    return (await json(response)) as Json;
  }

  get info(): Json {
    return { id: this.id, name: 'Scripted', kind: this.kind, pub: this.pub, addresses: [] };
  }

  /** Types the code, and shows itself with its four digits. */
  async ask(code: string): Promise<Asked> {
    const own = keyPair('x25519');
    const first = await this.post({ kind: 'remote1', v: 2, device: this.info, eph: b64(own.raw), code });
    if (!first.ok) throw new Error(JSON.stringify(first.error));
    const [session, theirs] = [String(first.session), bytes(first.eph)];
    const meaning = first.kind === 'company' ? 'company' : `personal:${first.user}`;
    const infos = [canonicalJson(first.device), canonicalJson(this.info)];
    const t = lengthsFirst('ot-remote-v1 transcript', ...infos, theirs, own.raw, String(first.commit), meaning);
    const nb = randomBytes(16);
    const signed = this.sign(Buffer.concat([Buffer.from('ot-remote-v1 B|'), t]));
    const second = await this.post({ kind: 'remote2', session, nb: b64(nb), sig: signed });
    if (!second.ok) throw new Error(JSON.stringify(second.error));
    const digits = lengthsFirst('ot-remote-v1 code', t, bytes(second.na), nb).readUInt32BE(0) % 10_000;
    const key = hkdf(agree(own.secret, theirs), t, 'ot-remote-v1 key', 32);
    return {
      session,
      code: String(digits).padStart(4, '0'),
      mac: (label, ...parts) =>
        createHmac('sha256', key)
          .update(['ot-pair-v1', label, ...parts.map(canonicalJson)].join('|'))
          .digest('base64url'),
      grantKey: hkdf(key, t, 'ot-pair-v2 grant', 32),
    };
  }

  /** Waits for the person's answer. An accepted device is in the company from then on. */
  async collect({ session, mac, grantKey }: Asked): Promise<Json> {
    const answer = await this.post({ kind: 'remote3', session, mac: mac('remote-wait', session) });
    return answer.grant ? { ...answer, grant: open(grantKey, 0, bytes(answer.grant)) } : answer;
  }

  cancel({ session, mac }: Asked): Promise<Json> {
    return this.post({ kind: 'remoteCancel', session, mac: mac('remote-cancel', session) });
  }

  /** Its signed word that the other belongs to the company, as a device of that user. */
  vouchFor({ id, kind, pub }: ScriptedDevice, user: unknown, person: Json | null = null): Json {
    const device = { n: 50, user, kind, name: `Scripted ${kind}`, key: pub, ref: id, addedAt: 1 };
    const text = `ot-row-v1|${canonicalJson({ device, user: person })}|${this.pub}`;
    return { device, user: person, by: this.pub, sig: this.sign(text) };
  }

  /** Its signed word that the other is out, and which of those that it had brought in stay. */
  remove({ pub: key }: ScriptedDevice, kept: ScriptedDevice[] = [], at = Date.now()): Json {
    const [text, keys] = [[key, at, this.pub].join('|'), kept.map(({ pub }) => pub)];
    const signed = { sig: this.sign(`ot-removed-v1|${text}`), keptSig: this.sign(`ot-kept-v1|${text}|${keys.join()}`) };
    return { key, at, by: this.pub, kept: keys, ...signed };
  }

  /** Dials. `hello` may replace what this device says of itself. */
  async dial(hello: Json = {}): Promise<ScriptedLink> {
    const socket = new WebSocket(`${this.url.replace('http', 'ws')}/peer${this.kind === 'phone' ? '/phone' : ''}`);
    const frames = inbox(socket);
    await once(socket, 'open');
    const [own, nonce] = [keyPair('x25519'), randomBytes(16)];
    const said = { t: 'hello', v: 1, p: 4, id: this.id, pub: this.pub, eph: b64(own.raw), n: b64(nonce), ...hello };
    socket.send(JSON.stringify(said));
    const welcome = JSON.parse((await frames.next()).toString()) as Json;
    const [pub, theirs] = [bytes(welcome.pub), bytes(welcome.eph)];
    const hash = sha(Buffer.from('ot-peer-v1'), bytes(said.pub), own.raw, nonce, pub, theirs);
    const keys = hkdf(agree(own.secret, theirs), hash, 'ot-peer-v1 keys', 64);
    socket.send(JSON.stringify({ t: 'auth', sig: this.sign(Buffer.concat([Buffer.from('client'), hash])) }));
    return new ScriptedLink(socket, keys.subarray(0, 32), keys.subarray(32), frames);
  }
}

type Inbox = ReturnType<typeof inbox>;

/** What the socket brings, in order; fails with the code with which it closed. */
function inbox(socket: WebSocket) {
  const frames: Buffer[] = [];
  let closed: Error | undefined;
  let news = () => {};
  socket
    .on('message', (data) => {
      frames.push(data as Buffer);
      news();
    })
    .on('error', () => {})
    .on('close', (code, reason) => {
      closed = new Error(`closed ${code} ${reason}`);
      news();
    });
  return {
    async next(): Promise<Buffer> {
      for (;;) {
        const frame = frames.shift();
        if (frame) return frame;
        if (closed) throw closed;
        await new Promise<void>((resolve) => {
          news = resolve;
        });
      }
    },
  };
}

export class ScriptedLink {
  #sent = 0;
  #lastId = 0;

  constructor(
    readonly socket: WebSocket,
    readonly key: Buffer,
    private readonly theirKey: Buffer,
    private readonly frames: Inbox,
  ) {}

  /** JSON text, as it is. */
  send(text: string): Buffer {
    const frame = seal(this.key, this.#sent++, text);
    this.socket.send(frame);
    return frame;
  }

  /** Gives the result, or the refusal's text. What the other side asks meanwhile gets `answer`. */
  async call(method: string, params: unknown = null, answer = 'null'): Promise<unknown> {
    const id = ++this.#lastId;
    this.send(JSON.stringify({ id, method, params }));
    for (;;) {
      const message = await this.receive();
      if (message.method) this.send(`{"id":${message.id},"result":${answer}}`);
      else if (message.id === id) return message.error ? (message.error as Json).message : message.result;
    }
  }

  async receive(): Promise<Json> {
    const frame = await this.frames.next();
    return open(this.theirKey, Number(frame.readBigUInt64BE()), frame.subarray(8)) as Json;
  }
}
