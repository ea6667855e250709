import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import { type Cert, certOf, codeOfKey, codeOfUser, type Fields, fingerprintOf, isKeyText, isSigned } from './proofs.ts';

const busyBytes = 4 * 1024 * 1024;
/** Whoever leaves so much unread of what the server itself says is gone, or wants its memory. */
const unreadBytes = 256 * 1024;
const maxUsers = 256;

export type Said = Fields | Buffer | string;

/** What a device says of itself and of others. */
interface About {
  peers: Set<unknown>;
  removed: Set<unknown>;
  findable: boolean;
  port?: number;
  cert?: Cert;
  /** By the code of each person whose My ID leads here. */
  users: Map<string, number>;
  code: string;
}

/** One connection, and the device that has logged in on it. */
export class Guest {
  readonly challenge = randomBytes(24).toString('base64url');
  /** Empty until the device has proved its key. */
  fingerprint = '';
  pub = '';
  heardAt = Date.now();
  tunnels = 0;
  /** Whom it was told of, by fingerprint. */
  readonly sees = new Map<string, Guest>();
  #unread = 0;
  #box: Fields = {};
  #said: Fields = {};
  #about?: About;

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

  /** To check and reckon it takes a while, so a flood of these costs no more than the last one. */
  update(said: Fields): void {
    this.#said = said;
    this.#about = undefined;
  }

  get findable(): boolean {
    return this.#known.findable;
  }

  get #known(): About {
    this.#about ??= aboutOf(this.#said, this.pub);
    return this.#about;
  }

  /** Both have named the other, or both are of one company. */
  maySee(other: Guest): boolean {
    const [own, theirs] = [this.#known, other.#known];
    const isPinned = own.peers.has(other.fingerprint) && theirs.peers.has(this.fingerprint);
    const isMate = own.cert !== undefined && own.cert.company === theirs.cert?.company;
    return isPinned || (isMate && !own.removed.has(other.fingerprint) && !theirs.removed.has(this.fingerprint));
  }

  /** What whoever looks for the code is told. */
  foundBy(code: string): Fields | undefined {
    const { findable, users, code: own } = this.#known;
    const as = findable ? users.get(code) : undefined;
    return as !== undefined || (findable && own === code) ? { ...this.entry(), as } : undefined;
  }

  /** As others find it. */
  entry(): Fields {
    return { pub: this.pub, ...this.#box, cert: this.#known.cert };
  }

  presence(): Fields {
    const host = this.address.includes(':') ? `[${this.address}]` : this.address;
    const { port } = this.#known;
    const addrs = port === undefined ? [] : [`http://${host}:${port}`];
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

function aboutOf({ peers, findable, port, cert: given, users, removed }: Fields, pub: string): About {
  const cert = certOf(given, pub);
  const company = cert?.company;
  const people = company === undefined ? [] : listOf(users).filter(isNumber).slice(0, maxUsers);
  return {
    peers: new Set(listOf(peers)),
    removed: new Set(listOf(removed)),
    findable: findable === true,
    port: typeof port === 'number' ? port : undefined,
    cert,
    users: new Map(people.map((user) => [codeOfUser(String(company), user), user])),
    code: codeOfKey(company ?? pub),
  };
}

const isNumber = (value: unknown) => typeof value === 'number';

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
