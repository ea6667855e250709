import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { sha256Hex } from '../../machine/encodings.ts';
import { closeAtOnce } from '../loopback.ts';
import { Guest, type Tamper } from './guest.ts';
import { codeOfKey, codeOfUser, type Fields } from './proofs.ts';

const maxMessageBytes = 70 * 1024;
const beatMs = 20_000;
const refused = 4000;
const replaced = 4009;

interface Options {
  port?: number;
  host?: string;
  /** The highest version of its protocol. */
  max?: number;
  log?(text: string): void;
}

/** Where devices meet that cannot reach each other: it shows them to each other and passes on what they seal. */
export class MeetingServer {
  /** For tests: changes, repeats or drops what it sends. */
  tamper?: Tamper;
  /** For tests: hears what devices say to it, but for what tunnels carry. */
  heard?: (message: Fields, from: string) => void;
  /** No more tunnels today, and an end to those that pass so many bytes. */
  dailyBytes = Number.POSITIVE_INFINITY;
  /** For tests: the code with which it closes each new connection. */
  turnsAway?: number;
  port = 0;
  /** What all tunnels have carried. */
  relayedBytes = 0;
  readonly #http = createServer((_, response) => response.writeHead(426).end());
  readonly #sockets = new WebSocketServer({
    server: this.#http,
    maxPayload: maxMessageBytes,
    perMessageDeflate: false,
  });
  readonly #guests = new Map<string, Guest>();
  readonly #tunnels = new Map<number, [Guest, Guest]>();
  readonly #requests = new Map<number, { from: Guest; to: Guest; ref: unknown }>();
  readonly #beat = setInterval(() => this.#beatAll(), beatMs).unref();
  #lastNumber = 0;

  private constructor(private readonly options: Options) {
    this.#sockets.on('connection', (socket, { socket: { remoteAddress = '' } }) =>
      this.#welcome(socket, remoteAddress.replace(/^::ffff:/, '')),
    );
  }

  static async start(options: Options = {}): Promise<MeetingServer> {
    const server = new MeetingServer(options);
    await once(server.#http.listen(options.port ?? 0, options.host ?? '127.0.0.1'), 'listening');
    server.port = (server.#http.address() as AddressInfo).port;
    return server;
  }

  get url(): string {
    return `ws://127.0.0.1:${this.port}`;
  }

  /** The fingerprints of those that are here. */
  get guests(): string[] {
    return [...this.#guests.keys()];
  }

  /** Sealed to this, only the device can open it. */
  boxOf(fingerprint: string): string {
    return String(this.#guests.get(fingerprint)?.entry().box);
  }

  /** Says whatever a test has it say. */
  say(fingerprint: string, message: Fields | Buffer | string): void {
    this.#guests
      .get(fingerprint)
      ?.socket.send(typeof message === 'string' || Buffer.isBuffer(message) ? message : JSON.stringify(message));
  }

  /** Reads nothing more of what devices say. */
  goDeaf(): void {
    for (const socket of this.#sockets.clients) socket.pause();
  }

  /** All at once, as when it dies. */
  async close(): Promise<void> {
    if (!this.#http.listening) return;
    clearInterval(this.#beat);
    for (const socket of this.#sockets.clients) socket.terminate();
    const closed = once(this.#http, 'close');
    closeAtOnce(this.#http);
    await closed;
  }

  #welcome(socket: WebSocket, address: string): void {
    const guest = new Guest(socket, address, () => this.tamper);
    socket.on('error', () => {});
    socket.on('close', () => this.#leave(guest));
    socket.on('message', (data, isBinary) => {
      try {
        if (isBinary) this.#carry(guest, data as Buffer);
        else this.#take(guest, JSON.parse(String(data)));
      } catch {
        socket.close(refused, 'bad message');
      }
    });
    if (this.turnsAway) socket.close(this.turnsAway);
    else guest.send({ t: 'challenge', n: guest.challenge, max: this.options.max ?? 2 });
  }

  #take(guest: Guest, message: Fields): void {
    const { t, tid, ref } = message;
    this.heard?.(message, guest.fingerprint);
    if (t === 'hello') this.#login(guest, message);
    else if (!guest.fingerprint) guest.socket.close(refused, 'no hello');
    else if (t === 'update') {
      guest.update(message);
      this.#showAround(guest);
    } else if (t === 'find') guest.send({ t: 'found', ref, entries: this.#find(String(message.id)) });
    else if (t === 'open') this.#open(guest, message);
    else if (t === 'close') this.#end(Number(tid), guest, 'peer');
    else if (t === 'pair') this.#request(guest, message);
    else if (t === 'pairReply') this.#reply(guest, message);
  }

  #login(guest: Guest, hello: Fields): void {
    if (guest.fingerprint || !guest.login(hello)) {
      guest.socket.close(refused, 'not proved');
      return;
    }
    const earlier = this.#guests.get(guest.fingerprint);
    if (earlier) {
      this.#leave(earlier);
      earlier.socket.close(replaced, 'replaced');
    }
    this.options.log?.(`${guest.fingerprint.slice(0, 8)} came from ${guest.address}`);
    const seen = [...this.#guests.values()].filter((other) => guest.maySee(other));
    this.#guests.set(guest.fingerprint, guest);
    for (const other of seen) guest.sees.add(other);
    guest.send({ t: 'ready', online: seen.map((other) => other.presence()) });
    this.#showAround(guest);
  }

  /** Tells everybody what changed for them since the guest last said whom it knows. */
  #showAround(guest: Guest): void {
    for (const other of this.#guests.values()) {
      if (other === guest) continue;
      const maySee = guest.maySee(other);
      if (maySee) this.#show(other, guest);
      else this.#hide(other, guest);
      if (!maySee) this.#hide(guest, other);
      else if (!guest.sees.has(other)) this.#show(guest, other);
    }
  }

  #show(to: Guest, other: Guest): void {
    to.sees.add(other);
    to.send({ t: 'presence', online: true, ...other.presence() });
  }

  #hide(from: Guest, other: Guest): void {
    if (from.sees.delete(other)) from.send({ t: 'presence', fp: other.fingerprint });
  }

  #leave(guest: Guest): void {
    if (this.#guests.get(guest.fingerprint) !== guest) return;
    this.options.log?.(`${guest.fingerprint.slice(0, 8)} left`);
    this.#guests.delete(guest.fingerprint);
    for (const [id, ends] of this.#tunnels) if (ends.includes(guest)) this.#end(id, guest, 'gone');
    for (const other of this.#guests.values()) this.#hide(other, guest);
    for (const [id, { from, to, ref }] of this.#requests) {
      if (to === guest) from.send({ t: 'pairReply', ref, error: 'offline' });
      if (to === guest || from === guest) this.#requests.delete(id);
    }
  }

  #find(code: string): Fields[] {
    return [...this.#guests.values()]
      .filter(({ findable }) => findable)
      .flatMap((guest) => {
        const company = guest.cert?.company;
        const as = company && guest.users.find((user) => codeOfUser(company, Number(user)) === code);
        const isMeant = as || codeOfKey(company ?? guest.pub) === code;
        return isMeant ? { ...guest.entry(), as } : [];
      });
  }

  #open(guest: Guest, { to, e, es, ref }: Fields): void {
    const other = this.#guests.get(String(to));
    const code = this.relayedBytes >= this.dailyBytes ? 'quota' : other?.maySee(guest) ? undefined : 'offline';
    if (!other || code) {
      guest.send({ t: 'error', ref, code });
      return;
    }
    const tid = ++this.#lastNumber;
    this.#tunnels.set(tid, [guest, other]);
    guest.send({ t: 'opened', ref, tid });
    other.send({ t: 'incoming', tid, from: guest.fingerprint, e, es });
  }

  #carry(guest: Guest, frame: Buffer): void {
    const id = frame.readUInt32BE();
    const other = this.#otherEnd(id, guest);
    if (!other) return;
    this.relayedBytes += frame.length;
    if (this.relayedBytes >= this.dailyBytes) this.#end(id, undefined, 'quota');
    else other.send(frame, guest);
  }

  /** Whoever ended it needs no word of it. */
  #end(id: number, by: Guest | undefined, code: string): void {
    const ends: Guest[] = this.#tunnels.get(id) ?? [];
    if (by && !ends.includes(by)) return;
    this.#tunnels.delete(id);
    for (const end of ends) if (end !== by) end.send({ t: 'closed', tid: id, code });
  }

  #otherEnd(id: number, guest: Guest): Guest | undefined {
    const [opener, owner] = this.#tunnels.get(id) ?? [];
    return guest === opener ? owner : guest === owner ? opener : undefined;
  }

  #request(from: Guest, { to, e, c, ref }: Fields): void {
    const other = this.#guests.get(String(to));
    if (!other || !(other.findable || other.maySee(from))) {
      from.send({ t: 'pairReply', ref, error: 'offline' });
      return;
    }
    const number = ++this.#lastNumber;
    this.#requests.set(number, { from, to: other, ref });
    const src = sha256Hex(from.address).slice(0, 16);
    other.send({ t: 'pair', ref: number, from: from.fingerprint, e, c, src });
  }

  #reply(guest: Guest, { ref, c, error }: Fields): void {
    const request = this.#requests.get(Number(ref));
    if (request?.to !== guest) return;
    this.#requests.delete(Number(ref));
    request.from.send({ t: 'pairReply', ref: request.ref, c, error });
  }

  #beatAll(): void {
    for (const guest of this.#guests.values()) guest.send({ t: 'beat' });
  }
}
