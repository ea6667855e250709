import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import {
  type Cert,
  codeOfKey,
  codeOfUser,
  type Fields,
  fingerprintOf,
  isCertified,
  isKeyText,
  isSignature,
  isSigned,
  readCert,
} from './proofs.ts';

/** Whoever leaves so much unread of what the server itself says is gone, or wants its memory. */
const unreadBytes = 256 * 1024;
/** Of each list. What a guest names is kept as long as it is there, and thousands may be. */
const maxNamed = 256;
const maxSeen = 256;

export type Said = Fields | Buffer | string;

/** What a device says of itself and of others, and nothing else that its message held. */
interface Told {
  peers: Set<string>;
  removed: Set<string>;
  findable: boolean;
  port?: number;
  /** Still to be checked. */
  cert?: Cert;
  users: number[];
}

/** Under which it is found. They take a while to reckon. */
interface Codes {
  /** By the code of each person whose My ID leads here. */
  users: Map<string, number>;
  own: string;
}

/** One connection, and the device that has logged in on it. */
export class Guest {
  readonly challenge = randomBytes(24).toString('base64url');
  /** Empty until the device has proved its key. */
  fingerprint = '';
  pub = '';
  heardAt = Date.now();
  /** By number. With thousands of guests, the server has too many to look for theirs among all when one goes. */
  readonly tunnels = new Set<number>();
  readonly requests = new Set<number>();
  /** It sends no more through a tunnel than has room there. */
  counts = false;
  /** Whom it was told of, by fingerprint. */
  readonly sees = new Map<string, Guest>();
  #unread = 0;
  #sig = '';
  #box: Fields = {};
  #told = readTold({}, '');
  /** Once it was checked. */
  #proven?: { cert?: Cert };
  #codes?: Codes;

  constructor(
    readonly socket: WebSocket,
    readonly address: string,
    /** What waits for all guests. */
    private readonly unsent = { bytes: 0 },
  ) {}

  /** What counts of its hello is kept until its proof has its turn. Says whether it may go on: there is one hello. */
  greet(hello: Fields): boolean {
    const { v, pub, sig, box, boxSig } = hello;
    const isWhole = (v === 1 || v === 2) && isKeyText(pub) && isKeyText(box) && isSignature(sig) && isSignature(boxSig);
    if (this.pub || !isWhole) return false;
    this.pub = pub;
    this.#sig = sig;
    this.#box = { box, boxSig };
    this.counts = hello.counts === true;
    this.update(hello);
    return true;
  }

  login(): boolean {
    const { box, boxSig } = this.#box;
    const isProved =
      isSigned(this.pub, `ot-relay-v1|hello|${this.challenge}`, this.#sig) &&
      isSigned(this.pub, `ot-relay-v1|box|${box}`, boxSig);
    if (isProved) this.fingerprint = fingerprintOf(this.pub);
    return isProved;
  }

  /** Of a flood of these, only the last one is checked. */
  update(said: Fields): void {
    this.#told = readTold(said, this.pub);
    this.#proven = undefined;
    this.#codes = undefined;
  }

  get findable(): boolean {
    return this.#told.findable;
  }

  get isMembers(): boolean {
    return this.#told.users.length === 1;
  }

  get #cert(): Cert | undefined {
    const { cert } = this.#told;
    this.#proven ??= { cert: cert && isCertified(cert) ? cert : undefined };
    return this.#proven.cert;
  }

  /** Both have named the other, or both are of one company. */
  maySee(other: Guest): boolean {
    const [own, theirs] = [this.#told, other.#told];
    if (own.peers.has(other.fingerprint) && theirs.peers.has(this.fingerprint)) return true;
    if (own.removed.has(other.fingerprint) || theirs.removed.has(this.fingerprint)) return false;
    const company = this.#cert?.company;
    return company !== undefined && company === other.#cert?.company;
  }

  /** Whoever holds a company's key can come as thousands of its devices, and this one has named those that it knows. */
  names(other: Guest): boolean {
    return this.#told.peers.has(other.fingerprint);
  }

  hasRoomFor(other: Guest): boolean {
    return this.sees.size < maxSeen || this.names(other);
  }

  /** What whoever looks for the code is told. */
  foundBy(code: string): Fields | undefined {
    const { findable, users } = this.#told;
    if (!findable) return undefined;
    this.#codes ??= codesOf(this.#cert?.company, users, this.pub);
    const as = this.#codes.users.get(code);
    return as !== undefined || this.#codes.own === code ? { ...this.entry(), as } : undefined;
  }

  /** As others find it. */
  entry(): Fields {
    return { pub: this.pub, ...this.#box, cert: this.#cert };
  }

  presence(): Fields {
    const host = this.address.includes(':') ? `[${this.address}]` : this.address;
    const { port } = this.#told;
    const addrs = port === undefined ? [] : [`http://${host}:${port}`];
    return { fp: this.fingerprint, ...this.entry(), addrs };
  }

  /** `left`: it waits here no longer. Only what is sent without that is the server's own word. */
  send(message: Said, left?: () => void): void {
    const data = typeof message === 'string' || Buffer.isBuffer(message) ? message : JSON.stringify(message);
    const own = left ? 0 : data.length;
    const isBehind = this.socket.bufferedAmount > 0;
    this.#unread += own;
    this.unsent.bytes += data.length;
    this.socket.send(data, (error) => {
      // On a slow line the server's beats, and with them the answers, come long after it has begun to read.
      if (isBehind && !error) this.heardAt = Date.now();
      this.#unread -= own;
      this.unsent.bytes -= data.length;
      left?.();
    });
  }

  /** It has long read nothing of what the server itself says. */
  get isDeaf(): boolean {
    return this.#unread > unreadBytes;
  }

  /** Whoever it doesn't know has to wait until it has read on. */
  get isBehind(): boolean {
    return this.socket.bufferedAmount > unreadBytes;
  }
}

function readTold({ peers, findable, port, cert, users, removed }: Fields, pub: string): Told {
  return {
    peers: new Set(listOf(peers, isFingerprint)),
    removed: new Set(listOf(removed, isFingerprint)),
    findable: findable === true,
    port: typeof port === 'number' ? port : undefined,
    cert: readCert(cert, pub),
    users: listOf(users, isNumber),
  };
}

function codesOf(company: string | undefined, users: number[], pub: string): Codes {
  return {
    users: new Map(company === undefined ? [] : users.map((user) => [codeOfUser(company, user), user])),
    own: codeOfKey(company ?? pub),
  };
}

const isNumber = (value: unknown): value is number => typeof value === 'number';
const isFingerprint = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/.test(value);

function listOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): Item[] {
  return Array.isArray(value) ? value.filter(isItem).slice(0, maxNamed) : [];
}
