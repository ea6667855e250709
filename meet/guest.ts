import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import { type Cert, certOf, type Fields, fingerprintOf, isSigned } from './proofs.ts';

const busyBytes = 4 * 1024 * 1024;
/** Each is compared with whatever anybody looks for. */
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
  /** The devices that it was told are here. */
  readonly sees = new Set<Guest>();
  cert?: Cert;
  users: number[] = [];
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
    this.users = listOf(users).filter(isNumber).slice(0, maxUsers);
    this.#removed = new Set(listOf(removed));
  }

  /** Both have named the other, or both are of one company. */
  maySee(other: Guest): boolean {
    const isPinned = this.#peers.has(other.fingerprint) && other.#peers.has(this.fingerprint);
    const isMate = this.cert !== undefined && this.cert.company === other.cert?.company;
    return isPinned || (isMate && !this.#removed.has(other.fingerprint) && !other.#removed.has(this.fingerprint));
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
    this.socket.send(data, () => {
      if (!this.#isBusy) from?.socket.resume();
    });
    if (this.#isBusy) from?.socket.pause();
  }

  get #isBusy(): boolean {
    return this.socket.readyState === this.socket.OPEN && this.socket.bufferedAmount >= busyBytes;
  }
}

const isNumber = (value: unknown) => typeof value === 'number';

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
