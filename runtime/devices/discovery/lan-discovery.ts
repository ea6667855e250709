import { randomBytes } from 'node:crypto';
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { networkInterfaces } from 'node:os';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { systemClock } from '../../../common/time/clock.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { normalizeAddress } from '../../net/incoming/addresses.ts';
import { FairPlaces } from '../../net/incoming/guest-places.ts';
import { RateLimiter } from '../../net/incoming/rate-limiter.ts';
import type { Environment } from '../../outside/addresses.ts';
import { isPublicKey, peerAddresses } from '../mesh/device-info.ts';

const port = 47_813;
const word = 'ot-hello';
const version = 1;
const maxBytes = 4096;
const maxNonce = 64;
/** A PC answers for each of its companies. */
const maxAnswers = { each: 8, all: 32 };
/** To one sender. A search asks by each of a PC's networks. */
const repliesPerWindow = 60;
const replyWindowMs = 10_000;
const helloMs = 1000;
const maxUsers = 256;
const searchMs = 1500;
const privateNetworks = /^(10|127|192\.168|169\.254|172\.(1[6-9]|2\d|3[01]))\./;

/** What a PC of a company says of itself on its network, or through the relay. */
export interface DiscoveryHello {
  deviceId: string;
  name: string;
  fingerprint: string;
  pub: string;
  addresses: string[];
  /** Still to be checked. */
  cert: unknown;
  /** The users whose My ID it answers for. */
  users: number[];
  company?: string;
}

/** Several runtimes of one machine find each other over loopback addresses. */
export function discoveryTargets(env: Environment): string[] | undefined {
  const given = env.OSTREL_DISCOVERY_TARGETS?.trim();
  if (given) {
    const isLoopback = (address: string) => /^127(\.(25[0-5]|2[0-4]\d|1?\d?\d)){3}$/.test(address);
    return given
      .split(',')
      .map((address) => address.trim())
      .filter(isLoopback)
      .slice(0, 8);
  }
  return env.OSTREL_TEST_DATA && env.OSTREL_TEST_LAN !== '1' ? ['127.0.0.1'] : undefined;
}

/**
 * Asks the network who is there. It never fails. Answers that are not meant take no places: a stranger with many addresses
 * can make up more of them than there are.
 */
export function searchLan(
  self: string,
  isMeant: (answer: DiscoveryHello) => boolean,
  targets?: readonly string[],
  timeoutMs = searchMs,
): Promise<DiscoveryHello[]> {
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  const nonce = toBase64Url(randomBytes(9));
  const found = new Map<string, DiscoveryHello>();
  /** By device: where each that answered as it really is, if they named different addresses. Anybody can repeat an answer. */
  const near = new Map<string, string[]>();
  const places = new FairPlaces<string>(maxAnswers, (device) => found.delete(device));
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      attempt(() => socket.close());
      const nearFirst = (device: string, { addresses }: DiscoveryHello) => [near.get(device) ?? [], addresses].flat();
      resolve([...found].map(([device, hello]) => ({ ...hello, addresses: peerAddresses(nearFirst(device, hello)) })));
    };
    const timer = setTimeout(end, timeoutMs);
    socket.on('error', end).on('message', (datagram, { address }) => {
      const answer = readDiscoveryAnswer(datagram, nonce);
      const device = `${answer?.deviceId} ${answer?.fingerprint}`;
      if (!answer || answer.deviceId === self) return;
      const before = found.get(device);
      if (before) {
        if (before.addresses.join() !== answer.addresses.join())
          near.set(device, [near.get(device) ?? [], ownIn(answer, address)].flat().slice(0, maxAnswers.each));
        return;
      }
      if (!attempt(() => isMeant(answer))) return;
      found.set(device, answer);
      places.add(device, address);
    });
    socket.bind({ port: 0, address: targets ? '127.0.0.1' : undefined }, () => {
      if (!targets) attempt(() => socket.setBroadcast(true));
      const query = Buffer.from(JSON.stringify({ q: word, v: version, n: nonce }));
      for (const target of targets ?? broadcastAddresses()) socket.send(query, port, target, () => {});
    });
  });
}

function ownIn({ addresses }: DiscoveryHello, sender: string): string[] {
  return addresses.filter((each) => tryParseUrl(each)?.hostname === sender).slice(0, 1);
}

function readDiscoveryAnswer(datagram: Uint8Array, nonce: string): DiscoveryHello | undefined {
  const answer = objectIn(datagram);
  return answer?.a === word && answer.v === version && answer.n === nonce ? readHello(answer) : undefined;
}

function readHello({ deviceId, name, fingerprint, pub, cert, ...more }: JsonObject): DiscoveryHello | undefined {
  const shown = asText(name).trim();
  if (typeof deviceId !== 'string' || !/^dev_[0-9a-z]{10,40}$/.test(deviceId) || !shown || shown.length > 60)
    return undefined;
  if (!isPublicKey(pub) || !isPlainObject(cert) || sha256Hex(fromBase64Url(pub)) !== fingerprint) return undefined;
  const users = Array.isArray(more.users) ? more.users : [];
  const company = asText(more.company).trim();
  return dropUndefined({
    deviceId,
    name: shown,
    fingerprint,
    pub,
    cert,
    addresses: peerAddresses(more.addresses),
    users: users.filter((n): n is number => Number.isSafeInteger(n) && n > 0).slice(0, maxUsers),
    company: company && company.length <= 80 ? company : undefined,
  });
}

/** Answers who asks on this network, while there is something to say. */
export class DiscoveryResponder {
  #socket?: Socket;
  #hello?: () => DiscoveryHello | undefined;
  #made?: { at: number; hello?: DiscoveryHello };
  readonly #limiter = new RateLimiter(repliesPerWindow, replyWindowMs, systemClock);

  constructor(private readonly targets?: readonly string[]) {}

  answer(hello: (() => DiscoveryHello | undefined) | undefined): void {
    this.#hello = hello;
    this.#made = undefined;
    if (!hello) this.close();
    else if (!this.#socket) this.#listen();
  }

  close(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    attempt(() => socket?.close());
  }

  #listen(): void {
    const socket = createSocket({ type: 'udp4', reuseAddr: true });
    this.#socket = socket;
    socket
      .on('error', () => this.close())
      .on('message', (datagram, from) => this.#reply(socket, datagram, from))
      .bind({ port, address: this.targets && (this.targets[0] ?? '127.0.0.1') });
    socket.unref();
  }

  #reply(socket: Socket, datagram: Uint8Array, from: RemoteInfo): void {
    if (!privateNetworks.test(normalizeAddress(from.address)) || from.port < 1024) return;
    const query = objectIn(datagram);
    const nonce = query?.n;
    if (query?.q !== word || query.v !== version || typeof nonce !== 'string' || nonce.length > maxNonce) return;
    const hello = this.#limiter.take(from.address) && this.#lastHello();
    if (!hello) return;
    const answer = Buffer.from(JSON.stringify({ a: word, v: version, n: nonce, ...hello }));
    socket.send(answer, from.port, from.address, () => {});
  }

  /** To make one takes a while, and anybody may ask at any rate. */
  #lastHello(): DiscoveryHello | undefined {
    const now = performance.now();
    if (!this.#made || now - this.#made.at > helloMs) this.#made = { at: now, hello: attempt(() => this.#hello?.()) };
    return this.#made.hello;
  }
}

function objectIn(datagram: Uint8Array): JsonObject | undefined {
  if (datagram.length > maxBytes) return undefined;
  const value = attempt(() => JSON.parse(Buffer.from(datagram).toString()) as unknown);
  return isPlainObject(value) ? value : undefined;
}

function broadcastAddresses(): string[] {
  // A process that is out of file descriptors is told none.
  const directed = Object.values(attempt(networkInterfaces) ?? {})
    .flatMap((entries) => entries ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address, netmask }) => {
      const mask = netmask.split('.').map(Number);
      return address
        .split('.')
        .map((byte, index) => Number(byte) | (~(mask[index] ?? 255) & 255))
        .join('.');
    });
  return [...new Set(['255.255.255.255', ...directed])];
}
