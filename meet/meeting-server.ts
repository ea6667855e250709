import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { sha256Hex } from '../machine/encodings.ts';
import { inTurns, type Turns } from '../machine/in-turns.ts';
import { nextRound } from '../machine/next-round.ts';
import { maxOpenFiles } from '../machine/processes/max-open-files.ts';
import { blockOf, networkOf } from '../runtime/net/incoming/addresses.ts';
import { GuestPlaces } from '../runtime/net/incoming/guest-places.ts';
import { AskLimit } from './ask-limit.ts';
import { Guest, type Said } from './guest.ts';
import type { Fields } from './proofs.ts';
import { roomBytes, TunnelWay } from './tunnel.ts';

const maxMessageBytes = 70 * 1024;
/** Its own files are few. */
const guests = placesFor(5000, 3 / 4);
/** Connections that have yet to become a guest's. */
const arrivals = placesFor(1000, 1 / 8);
const maxTunnels = 64;
/** Devices take no longer message, and read no more of those that are found. */
const maxInReady = 64;
const maxFound = 16;
/** Devices open no longer request or answer. */
const maxSealedChars = 22_000;
const maxKeyChars = 128;
const maxRefChars = 64;
/** In a minute, of each device to another that knows it, and of a whole network's to one that doesn't. */
const maxOpened = 120;
/** In a minute, of strangers from one block of IPv6 addresses to one device, which has to remember each key that it was sent. */
const maxRequested = 240;
/** What may wait for all guests together. */
const maxUnsent = 256 * 1024 * 1024;
const beatMs = 20_000;
const loginMs = 10_000;
/** After three beats without an answer. */
const silentMs = 70_000;
const requestMs = 120_000;
const refused = 4000;
const replaced = 4009;
/** What strangers have a guest told must not make it deaf. */
const forOther = () => {};

interface Request {
  from: Guest;
  to: Guest;
  ref: unknown;
  at: number;
}

/** Where devices meet that cannot reach each other: it shows them to each other and passes on what they seal. */
export class MeetingServer {
  port = 0;
  protected readonly guests = new Map<string, Guest>();
  readonly #http = createServer((_, response) => response.writeHead(426).end());
  protected readonly sockets = new WebSocketServer({
    server: this.#http,
    maxPayload: maxMessageBytes,
    perMessageDeflate: false,
    // One message of each guest in a round of the event loop, so that a flood lets others have their turn.
    allowSynchronousEvents: false,
  });
  /** The way from the opener, and the way back. */
  readonly #tunnels = new Map<number, [TunnelWay, TunnelWay]>();
  readonly #requests = new Map<number, Request>();
  readonly #asks = new AskLimit(60);
  readonly #opened = new AskLimit(maxOpened);
  readonly #requested = new AskLimit(maxRequested);
  readonly #places = new GuestPlaces<WebSocket>(guests, (socket) => socket.terminate());
  readonly #arrivals = new GuestPlaces<Socket>(arrivals, (socket) => socket.destroy());
  /** Devices, by fingerprint, whose change others have yet to hear of, by the network that they come from. */
  readonly #changed = new Map<string, Set<string>>();
  readonly #beat = setInterval(() => this.#beatAll(), beatMs).unref();
  readonly #unsent = { bytes: 0 };
  #lastNumber = 0;

  constructor(private readonly maxWaiting = maxUnsent) {
    this.#http.on('connection', (socket) => this.#arrivals.add(socket, socket.remoteAddress));
    // It repeats what `listen` says of a port that is taken, and would end the process before.
    this.sockets.on('error', () => {});
    this.sockets.on('connection', (socket, request) => {
      const address = addressOf(request);
      this.#arrivals.leave(request.socket);
      this.#places.add(socket, address);
      this.#welcome(socket, address);
    });
  }

  async listen(port: number, host: string): Promise<void> {
    await once(this.#http.listen(port, host), 'listening');
    this.port = (this.#http.address() as AddressInfo).port;
  }

  /** All at once, as when it dies. */
  async close(): Promise<void> {
    clearInterval(this.#beat);
    if (!this.#http.listening) return;
    for (const socket of this.sockets.clients) socket.terminate();
    const closed = once(this.#http, 'close');
    this.#http.close();
    this.#http.closeAllConnections();
    await closed;
  }

  /** The newest version of the protocol that it speaks. */
  protected get version(): number {
    return 2;
  }

  protected say(to: Guest, message: Said, left?: () => void): void {
    to.send(message, left);
  }

  protected mayAsk(guest: Guest): boolean {
    return this.#asks.allows(networkOf(guest.address));
  }

  /** Whether tunnels may carry so many bytes more. */
  protected hasRoomFor(_bytes: number): boolean {
    return true;
  }

  protected take(guest: Guest, said: Fields): void {
    // It has come again on another connection, and nothing would end what it begins on this one.
    if (guest.fingerprint && this.guests.get(guest.fingerprint) !== guest) return;
    const message = { ...said, ref: refIn(said) };
    const { t, tid } = said;
    if (t === 'hello') {
      if (guest.greet(message)) void nextRound(true).then(() => this.#login(guest));
      else guest.socket.close(refused, 'not proved');
    } else if (!guest.fingerprint) guest.socket.close(refused, 'no hello');
    else if (t === 'update') {
      guest.update(message);
      this.#showAround(guest);
    } else if (t === 'find') void this.#find(guest, message);
    else if (t === 'open') this.#open(guest, message);
    else if (t === 'close') this.#end(Number(tid), guest, 'peer');
    else if (t === 'pair') this.#request(guest, message);
    else if (t === 'pairReply') this.#reply(guest, message);
  }

  #welcome(socket: WebSocket, address: string): void {
    const guest = new Guest(socket, address, this.#unsent);
    socket.on('error', () => {});
    socket.on('close', () => this.#leave(guest));
    socket.on('message', (data, isBinary) => {
      guest.heardAt = Date.now();
      try {
        if (isBinary) this.#carry(guest, data as Buffer);
        else this.take(guest, JSON.parse(String(data)));
      } catch {
        socket.close(refused, 'bad message');
      }
    });
    setTimeout(() => !guest.fingerprint && socket.terminate(), loginMs).unref();
    this.say(guest, { t: 'challenge', n: guest.challenge, max: this.version, room: roomBytes });
  }

  /** A crowd may say hello at once, and each proof takes its time. */
  async #login(guest: Guest): Promise<void> {
    if (guest.socket.readyState !== guest.socket.OPEN) return;
    if (!guest.login()) {
      guest.socket.close(refused, 'not proved');
      return;
    }
    const earlier = this.guests.get(guest.fingerprint);
    if (earlier) {
      this.#leave(earlier);
      earlier.socket.close(replaced, 'replaced');
    }
    this.guests.set(guest.fingerprint, guest);
    await inTurns(this.#meetOthers(guest), true);
    if (this.guests.get(guest.fingerprint) !== guest) return;
    const seen = [...guest.sees.values()].map((other) => other.presence());
    this.say(guest, { t: 'ready', online: seen.slice(0, maxInReady) });
    for (const other of seen.slice(maxInReady)) this.say(guest, { t: 'presence', online: true, ...other });
    this.#showAround(guest);
  }

  /** Each of the others may have a proof that is still to be checked. */
  *#meetOthers(guest: Guest): Turns<void> {
    for (const other of [...this.guests.values()]) {
      const isThere = other !== guest && this.guests.get(other.fingerprint) === other;
      if (isThere && guest.maySee(other) && guest.hasRoomFor(other)) guest.sees.set(other.fingerprint, other);
      yield;
    }
  }

  /**
   * Tells everybody what changed for them since the guest came, went or last said whom it knows. A crowd of one company
   * makes that a crowd squared, so each network's guests wait in a line of their own, and nobody else waits for them.
   */
  #showAround({ fingerprint, address }: Guest): void {
    const network = networkOf(address);
    const line = this.#changed.get(network) ?? new Set();
    line.add(fingerprint);
    if (this.#changed.has(network)) return;
    this.#changed.set(network, line);
    // Of thousands of lines that begin together, each would take its first turn at once.
    void nextRound()
      .then(() => inTurns(this.#tellOf(line)))
      .then(() => this.#changed.delete(network));
  }

  *#tellOf(line: Set<string>): Turns<void> {
    for (const fingerprint of line) {
      line.delete(fingerprint);
      for (const other of this.guests.values()) {
        if (other.isDeaf) other.socket.terminate();
        else this.#introduce(fingerprint, other);
        yield;
      }
    }
  }

  #introduce(fingerprint: string, other: Guest): void {
    const guest = this.guests.get(fingerprint);
    if (other === guest) return;
    if (guest?.maySee(other)) {
      this.#show(other, guest);
      if (!guest.sees.has(other.fingerprint)) this.#show(guest, other);
    } else {
      this.#hide(other, fingerprint);
      if (guest) this.#hide(guest, other.fingerprint);
    }
  }

  #show(to: Guest, other: Guest): void {
    if (!to.sees.has(other.fingerprint) && !to.hasRoomFor(other)) return;
    // Its tunnels ended with the connection that it had before.
    if (to.sees.get(other.fingerprint) !== other) this.#hide(to, other.fingerprint);
    to.sees.set(other.fingerprint, other);
    this.say(to, { t: 'presence', online: true, ...other.presence() });
  }

  #hide(from: Guest, fingerprint: string): void {
    if (from.sees.delete(fingerprint)) this.say(from, { t: 'presence', fp: fingerprint });
  }

  #leave(guest: Guest): void {
    if (this.guests.get(guest.fingerprint) !== guest) return;
    this.guests.delete(guest.fingerprint);
    for (const id of guest.tunnels) this.#end(id, guest, 'gone');
    this.#showAround(guest);
    for (const number of guest.requests) {
      const request = this.#takeRequest(number);
      if (request?.to === guest) this.say(request.from, { t: 'pairReply', ref: request.ref, error: 'offline' });
    }
  }

  async #find(guest: Guest, { id, ref }: Fields): Promise<void> {
    if (this.mayAsk(guest))
      this.say(guest, { t: 'found', ref, entries: await inTurns(this.#foundBy(String(id)), true) });
    else this.say(guest, { t: 'error', ref, code: 'busy' });
  }

  /**
   * Whoever was removed from a company may come as a crowd of its devices, and only the first few are asked. So one of each
   * network comes first, by chance.
   */
  *#foundBy(code: string): Turns<Fields[]> {
    const found: { entry: Fields; earlier: number }[] = [];
    const networks = new Map<string, number>();
    const guests = byChance([...this.guests.values()]);
    // Members' PCs answer for themselves alone, and would hide those that let people into the company.
    const members = guests.filter(({ isMembers }) => isMembers);
    for (const guest of [...guests.filter(({ isMembers }) => !isMembers), ...members]) {
      const entry = guest.foundBy(code);
      if (entry) {
        const network = networkOf(guest.address);
        const earlier = networks.get(network) ?? 0;
        networks.set(network, earlier + 1);
        found.push({ entry, earlier });
      }
      yield;
    }
    found.sort((a, b) => a.earlier - b.earlier);
    return found.slice(0, maxFound).map(({ entry }) => entry);
  }

  #open(guest: Guest, { to, e, es, ref }: Fields): void {
    const other = this.guests.get(String(to));
    const isFull =
      guest.tunnels.size >= maxTunnels || (other && other.tunnels.size >= maxTunnels && !other.names(guest));
    const code = !this.hasRoomFor(0) ? 'quota' : !other?.maySee(guest) ? 'offline' : isFull ? 'busy' : undefined;
    if (!other || code || !this.#mayOpen(guest, other)) {
      this.say(guest, { t: 'error', ref, code: code ?? 'busy' });
      return;
    }
    const tid = ++this.#lastNumber;
    this.#tunnels.set(tid, [this.#way(tid, guest, other), this.#way(tid, other, guest)]);
    for (const end of [guest, other]) end.tunnels.add(tid);
    this.say(guest, { t: 'opened', ref, tid });
    this.say(other, { t: 'incoming', tid, from: guest.fingerprint, ...short({ e, es }, maxKeyChars) }, forOther);
  }

  #mayOpen(guest: Guest, other: Guest): boolean {
    const caller = other.names(guest) ? guest.fingerprint : networkOf(guest.address);
    return this.#opened.allows(`${caller} ${other.fingerprint}`);
  }

  #way(tid: number, from: Guest, to: Guest): TunnelWay {
    return new TunnelWay({
      from,
      to,
      left: (bytes) => this.#tunnels.has(tid) && this.say(from, { t: 'left', tid, bytes }),
      stuck: () => this.#end(tid, undefined, 'busy'),
    });
  }

  #carry(guest: Guest, frame: Buffer): void {
    const id = frame.readUInt32BE();
    const ways = this.#tunnels.get(id);
    const way = ways?.find(({ from }) => from === guest);
    if (!way) return;
    if (!this.hasRoomFor(frame.length)) {
      this.#end(id, undefined, 'quota');
      return;
    }
    this.say(way.to, frame, () => way.left(frame.length));
    way.sent(frame.length, way !== ways?.[0] && !guest.names(way.to));
    if (this.#unsent.bytes > this.maxWaiting) this.#slowest(way.to).socket.terminate();
  }

  /** Whoever leaves most unread. */
  #slowest(first: Guest): Guest {
    const unread = ({ socket }: Guest) => socket.bufferedAmount;
    return [...this.guests.values()].reduce((most, guest) => (unread(guest) > unread(most) ? guest : most), first);
  }

  /** Whoever ended it needs no word of it. */
  #end(id: number, by: Guest | undefined, code: string): void {
    const ways: TunnelWay[] = this.#tunnels.get(id) ?? [];
    if (by && !ways.some(({ from }) => from === by)) return;
    this.#tunnels.delete(id);
    for (const way of ways) {
      way.release();
      way.from.tunnels.delete(id);
      if (way.from !== by) this.say(way.from, { t: 'closed', tid: id, code });
    }
  }

  #request(from: Guest, { to, e, c, ref }: Fields): void {
    const other = this.guests.get(String(to));
    const isReached = other?.findable || other?.maySee(from);
    const isBusy = () => !this.mayAsk(from) || other?.isBehind || !this.#mayRequest(from, String(to));
    const error = !isReached ? 'offline' : isBusy() ? 'busy' : undefined;
    if (!other || error) {
      this.say(from, { t: 'pairReply', ref, error });
      return;
    }
    const number = ++this.#lastNumber;
    this.#requests.set(number, { from, to: other, ref, at: Date.now() });
    for (const end of [from, other]) end.requests.add(number);
    const src = sha256Hex(from.address).slice(0, 16);
    const sealed = { ...short({ e }, maxKeyChars), ...short({ c }, maxSealedChars) };
    this.say(other, { t: 'pair', ref: number, from: from.fingerprint, ...sealed, src }, forOther);
  }

  #mayRequest({ address }: Guest, to: string): boolean {
    // Who has one IPv6 network often has thousands, while a provider's phones share a block of IPv4.
    return this.#requested.allows(`${address.includes(':') ? blockOf(address) : networkOf(address)} ${to}`);
  }

  #reply(guest: Guest, { ref, c, error }: Fields): void {
    const request = this.#requests.get(Number(ref));
    if (request?.to !== guest) return;
    this.#takeRequest(Number(ref));
    const answer = { ...short({ c }, maxSealedChars), ...short({ error }, maxKeyChars) };
    this.say(request.from, { t: 'pairReply', ref: request.ref, ...answer }, forOther);
  }

  #takeRequest(number: number): Request | undefined {
    const request = this.#requests.get(number);
    this.#requests.delete(number);
    for (const end of request ? [request.from, request.to] : []) end.requests.delete(number);
    return request;
  }

  #beatAll(): void {
    const now = Date.now();
    for (const [number, { at }] of this.#requests) if (now - at > requestMs) this.#takeRequest(number);
    for (const guest of this.guests.values()) {
      if (now - guest.heardAt > silentMs) guest.socket.terminate();
      else this.say(guest, { t: 'beat' });
    }
  }
}

/** A TLS proxy on this machine tells whom it speaks for. */
function addressOf({ socket, headers }: IncomingMessage): string {
  const address = (socket.remoteAddress ?? '').replace(/^::ffff:/, '');
  const isLocal = address === '::1' || address.startsWith('127.');
  const forwarded = isLocal ? [headers['x-forwarded-for']].flat().at(-1)?.split(',').at(-1)?.trim() : undefined;
  return forwarded || address;
}

/** Each is one of the files that the process may open. Many devices may come through one router or proxy. */
function placesFor(most: number, share: number) {
  const all = () => Math.min(most, Math.ceil(maxOpenFiles() * share));
  return {
    get all() {
      return all();
    },
    get each() {
      return all();
    },
  };
}

function byChance<Item>(items: Item[]): Item[] {
  const drawn = items.map((item) => ({ item, lot: Math.random() }));
  return drawn.sort((a, b) => a.lot - b.lot).map(({ item }) => item);
}

/** By which a device knows the answer. It is kept with a request. */
function refIn({ ref }: Fields): unknown {
  return typeof ref === 'number' || (typeof ref === 'string' && ref.length <= maxRefChars) ? ref : undefined;
}

/** Those that are texts of at most so many characters. Devices can do nothing with others. */
function short(given: Fields, most: number): Fields {
  return Object.fromEntries(
    Object.entries(given).filter(([, text]) => typeof text === 'string' && text.length <= most),
  );
}
