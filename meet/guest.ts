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

/** What takes a while to check and to reckon. */
interface Proven {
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
  /** It sends no more through a tunnel than has room there. */
  counts = false;
  /** Whom it was told of, by fingerprint. */
  readonly sees = new Map<string, Guest>();
  #unread = 0;
  #sig = '';
  #box: Fields = {};
  #told = readTold({}, '');
  #proven?: Proven;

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
  }

  get findable(): boolean {
    return this.#told.findable;
  }

  get #known(): Proven {
    this.#proven ??= proofOf(this.#told, this.pub);
    return this.#proven;
  }

  /** Both have named the other, or both are of one company. */
  maySee(other: Guest): boolean {
    const [own, theirs] = [this.#told, other.#told];
    if (own.peers.has(other.fingerprint) && theirs.peers.has(this.fingerprint)) return true;
    if (own.removed.has(other.fingerprint) || theirs.removed.has(this.fingerprint)) return false;
    const { cert } = this.#known;
    return cert !== undefined && cert.company === other.#known.cert?.company;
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
    const { findable } = this.#told;
    const { users, code: own } = this.#known;
    const as = findable ? users.get(code) : undefined;
    return as !== undefined || (findable && own === code) ? { ...this.entry(), as } : undefined;
  }

  /** As others find it. */
  entry(): Fields {
    return { pub: this.pub, ...this.#box, cert: this.#known.cert };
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

function proofOf({ cert: shown, users }: Told, pub: string): Proven {
  const cert = shown && isCertified(shown) ? shown : undefined;
  return {
    cert,
    users: new Map(cert && users.map((user) => [codeOfUser(cert.company, user), user])),
    code: codeOfKey(cert?.company ?? pub),
  };
}

const isNumber = (value: unknown): value is number => typeof value === 'number';
const isFingerprint = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/.test(value);

function listOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): Item[] {
  return Array.isArray(value) ? value.filter(isItem).slice(0, maxNamed) : [];
}
