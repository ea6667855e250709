import type { RelayState } from '../../../common/devices/relay-state.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { RateLimiter } from '../../net/incoming/rate-limiter.ts';
import type { RelaySummary } from '../company/company-island.ts';
import { type DeviceCert, readDeviceCert } from '../company/signed-formats.ts';
import type { DeviceIdentity } from '../device-identity.ts';
import { isPublicKey } from '../mesh/device-info.ts';
import { OwnBox } from './own-box.ts';
import { type Pin, PresentDevices } from './present-devices.ts';
import {
  boxText,
  boxVouched,
  helloText,
  isSignedBy,
  type LinkCipher,
  openBox,
  openJson,
  requestLabel,
  sealJson,
  tunnelLabel,
  tunnelText,
} from './relay-box.ts';
import { RelayConnection } from './relay-connection.ts';
import type { RelayTunnel } from './relay-tunnel.ts';
import { RelayTunnels } from './relay-tunnels.ts';

const answerMs = 10 * secondMs;
const maxChallengeChars = 64;
const maxCodeChars = 20;
const maxFound = 8;
/** Requests that this PC answers at the same time. */
const maxAnswering = 64;
/** In a minute, by one device that this PC knows, or by all others of the company. Each uses up a little of the box. */
const maxOpenings = 600;

export interface RelayEvents {
  /** Anything that `state` tells. */
  changed(): void;
  presence(fingerprint: string, online: boolean): void;
  /** Another device has opened a tunnel. Its messages come from the next round of the event loop on. */
  incoming(tunnel: RelayTunnel): void;
  /** Answers a sealed request. Nobody has proved the fingerprint; `source` is the server's name for where it came from. */
  pair(from: string, request: unknown, source?: string): Promise<unknown>;
}

interface RelayParts {
  identity: Pick<DeviceIdentity, 'publicKey' | 'sign'>;
  log: Log;
  clock: Clock;
  timers?: Timers;
  newBox?(): OwnBox;
  events: RelayEvents;
}

export interface ClientState extends Pick<RelayState, 'status' | 'url' | 'error' | 'held'> {
  /** Fingerprints. */
  online: string[];
  /** The fingerprints at the other ends. */
  tunnels: string[];
}

export interface FoundDevice {
  fingerprint: string;
  publicKey: string;
  box: string;
  /** Holds by itself; whether its company is the one that was meant is for the caller to check. */
  cert?: DeviceCert;
  /** The user whose My ID was looked for. */
  as?: number;
}

interface RequestOptions {
  timeoutMs: number;
  signal?: AbortSignal;
}

/** `why`: "stale" where the other device has a new box since. */
export class UndeliveredError extends Error {
  constructor(readonly why: string) {
    super(`The meeting server could not deliver the request (${why}).`);
  }
}

/** This PC's place at the meeting server, where devices meet that cannot reach each other. */
export class RelayClient {
  readonly #connection: RelayConnection;
  readonly #asks: PendingCalls<{ answer: string }, JsonObject>;
  readonly #present = new PresentDevices();
  readonly #tunnels: RelayTunnels;
  readonly #openings: RateLimiter;
  readonly #pub: string;
  #box: OwnBox;
  #answering = 0;
  /** Another for each login: an answer must not go out on the next. */
  #session = {};
  #speaksV2 = false;
  #peers = { pins: [] as readonly Pin[], findable: false, port: undefined as number | undefined };
  #company?: RelaySummary;
  /** The peers that the server was told of. */
  #announced = '';
  #held?: { why: 'quota' | 'off'; day: string };

  constructor(private readonly parts: RelayParts) {
    this.#box = this.#newBox();
    const timers = parts.timers ?? unrefTimers;
    this.#pub = toBase64Url(parts.identity.publicKey);
    this.#asks = new PendingCalls({
      timers,
      timeout: () => new OstrelError('timeout', 'The meeting server did not answer in time.'),
    });
    this.#connection = new RelayConnection(timers, {
      // What the server sends must never end the runtime.
      message: (data, isBinary) =>
        guarded(parts.log, 'meeting server frame failed', () =>
          isBinary ? this.#tunnels.receive(data) : this.#message(data),
        ),
      dropped: () => this.#drop(),
      changed: () => this.#changed(),
    });
    const { log, clock } = parts;
    this.#openings = new RateLimiter(maxOpenings, minuteMs, clock);
    this.#tunnels = new RelayTunnels({ connection: this.#connection, log, clock, changed: () => this.#changed() });
  }

  state(): ClientState {
    const { status, url, error } = this.#connection;
    const held = this.#held?.day === this.#today() ? this.#held.why : undefined;
    const tunnels = [...new Set(this.#tunnels.all().map(({ fingerprint }) => fingerprint))];
    return { status, url, error, held, online: this.#present.fingerprints, tunnels };
  }

  /** The address as `normalizeRelayUrl` gives it. Nothing for none. */
  configure(url: string | undefined): void {
    this.#connection.configure(url);
  }

  stop(): void {
    this.#connection.stop();
  }

  nudge(): void {
    this.#connection.nudge();
  }

  networkChanged(): void {
    this.#connection.networkChanged();
  }

  /** Which devices may see this one. `port` is where this PC listens to others. */
  setPeers(known: readonly Pin[], findable: boolean, port?: number, summary?: RelaySummary): void {
    const pins = known.map(({ fingerprint, publicKey }) => ({ fingerprint, publicKey }));
    const peers = { pins, findable, port };
    const company = summary?.cert && summary;
    if (JSON.stringify([peers, company]) === JSON.stringify([this.#peers, this.#company])) return;
    this.#peers = peers;
    this.#company = company;
    for (const fingerprint of this.#present.setPeers(pins, this.#company)) this.#tellGone(fingerprint);
    for (const tunnel of this.#tunnels.all()) if (!this.#present.keyOf(tunnel.fingerprint)) tunnel.close();
    if (this.#connection.isReady) this.#announce();
  }

  isOnline(fingerprint: string): boolean {
    return this.#present.get(fingerprint) !== undefined;
  }

  /** Where the server saw the device. */
  addresses(fingerprint: string): string[] {
    return this.#present.get(fingerprint)?.addresses ?? [];
  }

  async open(fingerprint: string): Promise<RelayTunnel> {
    const device = this.#present.get(fingerprint);
    if (!device) throwUnavailable('The other PC is not online at the meeting server.');
    const { e, cipher } = openBox(device.box, tunnelLabel);
    const es = this.#sign(tunnelText(e, device.box));
    const { tid, held } = await this.#ask('opened', { t: 'open', to: fingerprint, e, es }, { timeoutMs: answerMs });
    this.#hold(held);
    if (!isTunnelId(tid)) throwUnavailable('The meeting server did not open a tunnel.');
    return this.#tunnels.add({ id: tid, fingerprint, cipher });
  }

  /** Who answers for a Company ID, a My ID or a wake key's ID. */
  async find(id: string, signal?: AbortSignal): Promise<FoundDevice[]> {
    const { entries } = await this.#ask('found', { t: 'find', id }, { timeoutMs: answerMs, signal });
    return asObjects(entries)
      .slice(0, maxFound)
      .flatMap(({ pub, box, boxSig, cert, as }) => {
        if (!isPublicKey(pub) || !boxVouched(pub, box, boxSig)) return [];
        const fingerprint = sha256Hex(fromBase64Url(pub));
        const user = Number.isSafeInteger(as) ? Number(as) : undefined;
        return { fingerprint, publicKey: pub, box, cert: readDeviceCert(cert, pub), as: user };
      });
  }

  /** Seals the request to the box, and gives the opened answer. */
  async request(fingerprint: string, box: string, request: unknown, options: RequestOptions): Promise<unknown> {
    const { e, cipher } = openBox(box, requestLabel);
    const message = { t: 'pair', to: fingerprint, e, c: sealJson(cipher, request) };
    const { c, error } = await this.#ask('pairReply', message, options);
    if (typeof error === 'string') throw new UndeliveredError(error.slice(0, maxCodeChars));
    const answer = openJson(cipher, c);
    if (answer === undefined) throw new Error('The reply could not be opened.');
    return answer;
  }

  #message(data: Buffer): void {
    const message = tryParseJson(data.toString());
    if (!isPlainObject(message)) return;
    const { t } = message;
    if (t === 'challenge') this.#login(message);
    else if (t === 'ready') this.#ready(message);
    else if (t === 'presence' && message.online === true) this.#came(message);
    else if (t === 'presence') this.#left(asText(message.fp));
    else if (t === 'incoming') this.#incoming(message);
    else if (t === 'closed') {
      if (message.code === 'quota') this.#hold(message.code);
      this.#tunnels.closed(message);
    } else if (t === 'left') this.#tunnels.passed(message);
    else if (t === 'pair') void this.#answer(message);
    else if (t === 'beat') this.#say({ t });
    else this.#answered(message);
  }

  #login({ n, max, room }: JsonObject): void {
    if (typeof n !== 'string' || n.length > maxChallengeChars) {
      this.#connection.cut();
      return;
    }
    this.#speaksV2 = Number(max) >= 2;
    const counts = Number(room) > 0;
    this.#tunnels.room = counts ? Number(room) : Number.POSITIVE_INFINITY;
    this.#announced = this.#peersText();
    const box = this.#box.pub;
    const vouched = { box, boxSig: this.#sign(boxText(box)) };
    const sig = this.#sign(helloText(n));
    const hello = { t: 'hello', v: this.#speaksV2 ? 2 : 1, pub: this.#pub, sig, ...vouched, ...this.#peerFields() };
    this.#say(counts ? { ...hello, counts } : hello);
  }

  #ready({ online }: JsonObject): void {
    this.#connection.ready();
    this.#announce();
    for (const device of asObjects(online)) this.#came(device);
  }

  #announce(): void {
    const text = this.#peersText();
    if (text === this.#announced) return;
    this.#announced = text;
    this.#say({ t: 'update', ...this.#peerFields() });
  }

  #peerFields(): JsonObject {
    const { pins, findable, port } = this.#peers;
    return { peers: pins.map(({ fingerprint }) => fingerprint), findable, port, ...(this.#speaksV2 && this.#company) };
  }

  #peersText(): string {
    const { peers, findable, port, ...company } = this.#peerFields();
    return JSON.stringify([[peers].flat().sort(), findable, port, company]);
  }

  #came(device: JsonObject): void {
    const wasThere = this.isOnline(asText(device.fp));
    const fingerprint = this.#connection.isReady ? this.#present.add(device) : undefined;
    if (!fingerprint) return;
    this.#changed();
    if (!wasThere) this.#tell(() => this.parts.events.presence(fingerprint, true));
  }

  #left(fingerprint: string): void {
    if (this.#present.delete(fingerprint)) this.#tellGone(fingerprint);
  }

  #tellGone(fingerprint: string): void {
    this.#changed();
    this.#tell(() => this.parts.events.presence(fingerprint, false));
  }

  #incoming({ tid, from, e, es }: JsonObject): void {
    if (!isTunnelId(tid)) return;
    const fingerprint = asText(from);
    const key = this.#present.keyOf(fingerprint);
    const isWelcome =
      key !== undefined &&
      this.#connection.isReady &&
      this.#tunnels.hasRoomFor(fingerprint, (other) => this.#present.isPinned(other)) &&
      this.#openings.take(this.#present.isPinned(fingerprint) ? fingerprint : 'others') &&
      isSignedBy(key, tunnelText(asText(e), this.#box.pub), es);
    const cipher = isWelcome ? this.#cipherFor(e, tunnelLabel) : undefined;
    if (cipher) {
      const tunnel = this.#tunnels.add({ id: tid, fingerprint, cipher }, true);
      this.#tell(() => this.parts.events.incoming(tunnel));
    } else this.#say({ t: 'close', tid });
  }

  async #answer({ ref, from, e, c, src }: JsonObject): Promise<void> {
    const session = this.#session;
    const reply = (fields: JsonObject) => {
      if (session === this.#session) this.#say({ t: 'pairReply', ref, ...fields });
    };
    const isFromDevice = typeof from === 'string' && /^[0-9a-f]{64}$/.test(from);
    const cipher = isFromDevice ? this.#cipherFor(e, requestLabel) : undefined;
    const request = cipher && openJson(cipher, c);
    if (!isFromDevice || !cipher || request === undefined) return reply({ error: 'stale' });
    if (this.#answering >= maxAnswering) return reply({ error: 'failed' });
    this.#answering++;
    try {
      const source = typeof src === 'string' && /^[0-9a-f]{16}$/.test(src) ? src : undefined;
      reply({ c: sealJson(cipher, await this.parts.events.pair(from, request, source)) });
    } catch (error) {
      this.parts.log.debug('meeting server request not answered', { error: errorText(error) });
      reply({ error: 'failed' });
    } finally {
      this.#answering--;
    }
  }

  async #ask(answer: string, message: JsonObject, { timeoutMs, signal }: RequestOptions): Promise<JsonObject> {
    if (!this.#connection.isReady) throwUnavailable('The meeting server is not connected.');
    const send = (ref: unknown) => this.#say({ ...message, ref });
    const stopped = () => new OstrelError('cancelled', 'Cancelled.');
    const reply = await this.#asks.call(send, { meta: { answer }, deadline: timeoutMs, signal, stopped });
    if (reply.t !== 'error') return reply;
    this.#hold(reply.code, this.#held);
    throwUnavailable(`The meeting server refused this (${asText(reply.code).slice(0, maxCodeChars)}).`);
  }

  #answered(message: JsonObject): void {
    const { t, ref } = message;
    if (typeof ref !== 'number') return;
    const expected = this.#asks.metaOf(ref)?.answer;
    if (expected && (t === expected || t === 'error')) this.#asks.answer(ref, message);
  }

  #newBox(): OwnBox {
    return this.parts.newBox?.() ?? new OwnBox();
  }

  #cipherFor(e: unknown, label: string): LinkCipher | undefined {
    const cipher = this.#box.open(e, label);
    if (this.#box.isFull) {
      // The next login announces the new one.
      this.#box = this.#newBox();
      this.#connection.cut();
    }
    return cipher;
  }

  #hold(why: unknown, otherwise?: { why: 'quota' | 'off'; day: string }): void {
    this.#held = why === 'quota' || why === 'off' ? { why, day: this.#today() } : otherwise;
    this.#changed();
  }

  #drop(): void {
    this.#session = {};
    this.#asks.close(new OstrelError('unavailable', 'The meeting server connection ended.'));
    for (const tunnel of this.#tunnels.all()) tunnel.ended();
    for (const fingerprint of this.#present.fingerprints) this.#left(fingerprint);
  }

  #sign(text: string): string {
    return toBase64Url(this.parts.identity.sign(Buffer.from(text)));
  }

  #say(message: JsonObject): void {
    this.#connection.send(JSON.stringify(message));
  }

  #changed(): void {
    this.#tell(() => this.parts.events.changed());
  }

  #tell(event: () => void): void {
    guarded(this.parts.log, 'meeting server event failed', event);
  }

  #today(): string {
    return new Date(this.parts.clock.now()).toISOString().slice(0, 10);
  }
}

function isTunnelId(id: unknown): id is number {
  return Number.isInteger(id) && Number(id) >= 0 && Number(id) < 2 ** 32;
}
