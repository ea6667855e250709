import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import { type Cert, certOf, codeOfKey, codeOfUser, type Fields, fingerprintOf, isKeyText, isSigned } from './proofs.ts';

const busyBytes = 4 * 1024 * 1024;
/** Whoever leaves so much unread of what the server itself says is gone, or wants its memory. */
const unreadBytes = 256 * 1024;
const maxUsers = 256;

export type Said = Fields | Buffer | string;

/** One connection, and the device that has logged in on it. */
export class Guest {
  readonly challenge = randomBytes(24).toString('base64url');
  /** Empty until the device has proved its key. */
  fingerprint = '';
  pub = '';
  findable = false;
  heardAt = Date.now();
  tunnels = 0;
  /** Whom it was told of, by fingerprint. */
  readonly sees = new Map<string, Guest>();
  cert?: Cert;
  /** By the code of each person whose My ID leads here. */
  #users = new Map<string, number>();
  #code = '';
  #unread = 0;
  #box: Fields = {};
  #peers = new Set<unknown>();
  #removed = new Set<unknown>();
  #port?: number;

  constructor(
    readonly socket: WebSocket,
    readonly address: string,
  ) {}

  login(hello: Fields): boolean {
    const { v, pub, sig, box, boxSig } = hello;
    const isProved =
      (v === 1 || v === 2) &&
      isKeyText(box) &&
      isSigned(pub, `ot-relay-v1|hello|${this.challenge}`, sig) &&
      isSigned(pub, `ot-relay-v1|box|${box}`, boxSig);
    if (!isProved) return false;
    this.pub = String(pub);
    this.fingerprint = fingerprintOf(this.pub);
    this.#box = { box, boxSig };
    this.update(hello);
    return true;
  }

  update({ peers, findable, port, cert, users, removed }: Fields): void {
    this.#peers = new Set(listOf(peers));
    this.findable = findable === true;
    this.#port = typeof port === 'number' ? port : undefined;
    this.cert = certOf(cert, this.pub);
    const company = this.cert?.company;
    const people = company === undefined ? [] : listOf(users).filter(isNumber).slice(0, maxUsers);
    this.#users = new Map(people.map((user) => [codeOfUser(String(company), user), user]));
    this.#code = codeOfKey(company ?? this.pub);
    this.#removed = new Set(listOf(removed));
  }

  /** Both have named the other, or both are of one company. */
  maySee(other: Guest): boolean {
    const isPinned = this.#peers.has(other.fingerprint) && other.#peers.has(this.fingerprint);
    const isMate = this.cert !== undefined && this.cert.company === other.cert?.company;
    return isPinned || (isMate && !this.#removed.has(other.fingerprint) && !other.#removed.has(this.fingerprint));
  }

  /** What whoever looks for the code is told. */
  foundBy(code: string): Fields | undefined {
    const as = this.findable ? this.#users.get(code) : undefined;
    return as !== undefined || (this.findable && this.#code === code) ? { ...this.entry(), as } : undefined;
  }

  /** As others find it. */
  entry(): Fields {
    return { pub: this.pub, ...this.#box, cert: this.cert };
  }

  presence(): Fields {
    const host = this.address.includes(':') ? `[${this.address}]` : this.address;
    const addrs = this.#port === undefined ? [] : [`http://${host}:${this.#port}`];
    return { fp: this.fingerprint, ...this.entry(), addrs };
  }

  /** `from` waits while this device takes its messages slowly. */
  send(message: Said, from?: Guest): void {
    const data = typeof message === 'string' || Buffer.isBuffer(message) ? message : JSON.stringify(message);
    const own = from ? 0 : data.length;
    this.#unread += own;
    this.socket.send(data, () => {
      this.#unread -= own;
      if (!this.#isBusy) from?.socket.resume();
    });
    if (this.#isBusy) from?.socket.pause();
  }

  /** It has long read nothing of what the server itself says. */
  get isDeaf(): boolean {
    return this.#unread > unreadBytes;
  }

  get #isBusy(): boolean {
    return this.socket.readyState === this.socket.OPEN && this.socket.bufferedAmount >= busyBytes;
  }
}

const isNumber = (value: unknown) => typeof value === 'number';

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
