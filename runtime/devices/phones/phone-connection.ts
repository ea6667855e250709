import { attempt } from '../../../common/attempt.ts';
import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { errorText, isErrorCode, OstrelError } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import { type RpcFrame, tooManyAtOnce } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { EventBus } from '../../storage/event-bus.ts';
import { type LinkChannel, type Packed, pack } from '../link/link-channel.ts';
import type { PeerCallOptions } from '../link/peer-rpc.ts';
import { type PhonePage, tellListsHop, tellPhonePage } from './phone-signals.ts';
import type { PhonePath } from './phone-traffic.ts';

/** The hub takes more of one client at once, and refuses what goes beyond. */
const maxRunning = 48;
const maxRunningOfMethod = 8;
/** With so much of a method's answers here, or about to be, its next request waits. */
const roomOfMethod = 4 * mebibyte;
/** A request that runs longer waits for something else, and keeps no room from others. */
const slowMs = secondMs;
const maxWaitingBytes = 16 * mebibyte;
/** What the shortest request takes here. */
const leastBytes = 512;
/** Further methods, which only a hostile phone makes up, share one. */
const maxLanes = 200;

interface WaitingCall {
  method: string;
  signal?: AbortSignal;
  /** It moves a file: straight if it can, since the meeting server carries only so much a day. */
  isFile: boolean;
  /** The way it went out. */
  channel?: LinkChannel;
}

interface PhoneParts {
  bus: EventBus;
  clock: Clock;
  timers: Timers;
  onEnded(connection: PhoneConnection): void;
}

const dropped = () =>
  new OstrelError(
    'unavailable',
    'The link dropped while the call ran; on that PC it runs on to its end – its answer did not come back.',
  );

export function phoneAway(): OstrelError {
  return new OstrelError('unavailable', 'The phone is not linked right now.', { details: { reachable: false } });
}

/** One phone, over as many channels as it has open. Both sides call each other. */
export class PhoneConnection {
  closed = false;
  /** When it was last sent anything. */
  lastSent = 0;
  /** In the order in which they came. */
  #channels: { channel: LinkChannel; path: PhonePath }[] = [];
  #page?: PhonePage;
  readonly #calls: PendingCalls<WaitingCall>;
  readonly #onRequest: ((request: unknown) => void)[] = [];
  readonly #requests: PhoneRequests;
  readonly #onClose: (() => void)[] = [];

  constructor(
    readonly deviceId: string,
    private readonly parts: PhoneParts,
  ) {
    this.#requests = new PhoneRequests(parts.timers, (request) => {
      for (const listener of this.#onRequest) listener(request);
    });
    this.#calls = new PendingCalls({
      timers: parts.timers,
      deadline: 2 * minuteMs,
      timeout: () => new OstrelError('timeout', 'The phone did not answer in time.'),
    });
  }

  get live(): boolean {
    return !this.closed && this.#current() !== undefined;
  }

  add(channel: LinkChannel, path: PhonePath): void {
    this.#channels.push({ channel, path });
    channel.onMessage((message, plain) => this.#receive(channel, message, plain));
    channel.onClose((_, reason) => this.#drop(channel, asObject(reason).error === 'relay daily limit'));
    if (channel.closed) this.#drop(channel, false);
  }

  send(frame: RpcFrame | { t: 'beat' }): void {
    const id = 'id' in frame ? frame.id : undefined;
    try {
      const packed = pack(frame);
      this.#post(this.#current(), packed, id === undefined ? undefined : this.#requests.answered(id, packed.bytes));
    } catch (error) {
      if (id === undefined || !(error instanceof OstrelError)) return;
      const message = `The answer did not fit the link. ${errorText(error)}`;
      this.send({ id, error: { code: 'bad_request', message } });
    }
  }

  onMessage(listener: (request: unknown) => void): void {
    this.#onRequest.push(listener);
  }

  onClose(listener: () => void): void {
    this.#onClose.push(listener);
  }

  close(): void {
    for (const { channel } of [...this.#channels]) channel.close();
  }

  call(method: string, params: unknown, { signal, timeoutMs }: PeerCallOptions = {}): Promise<PeerAnswer> {
    const isFile = method === 'phoneUse.request' && asObject(params).op === 'files';
    const call: WaitingCall = { method, signal, isFile };
    const send = (id: number | string) => {
      call.channel = this.#current(isFile);
      if (!call.channel) throw phoneAway();
      this.#post(call.channel, pack({ id, method, params: params ?? null }));
    };
    const stopped = (id: number | string) => {
      if (call.channel && !call.channel.closed) this.#post(call.channel, pack({ cancel: id }));
      return new OstrelError('cancelled', 'Cancelled.');
    };
    return this.#calls.call(send, { meta: call, deadline: timeoutMs, signal, stopped }) as Promise<PeerAnswer>;
  }

  /** The newest channel. */
  #current(preferDirect = false): LinkChannel | undefined {
    const open = this.#channels.filter(({ channel }) => !channel.closed);
    const direct = preferDirect ? open.findLast(({ path }) => path === 'direct') : undefined;
    return (direct ?? open.at(-1))?.channel;
  }

  #post(channel: LinkChannel | undefined, message: Packed, left?: () => void): void {
    if (!channel) return;
    channel.post(message, left);
    this.lastSent = this.parts.clock.now();
  }

  #receive(channel: LinkChannel, message: unknown, plain: Uint8Array): void {
    if (!isPlainObject(message)) return;
    if (message.t === 'sync.page') this.#takePage(channel, message);
    else if (message.t === 'sync.lists-hop') this.#takeHop(channel, message);
    else if (typeof message.id !== 'number' || !Number.isSafeInteger(message.id)) return;
    else if (typeof message.method === 'string')
      this.#take({ id: message.id, method: message.method, given: message }, plain);
    else if (message.error) this.#calls.refuse(message.id, refusalIn(message.error));
    else if ('result' in message) this.#calls.answer(message.id, message.result);
  }

  #take(request: PhoneRequest, plain: Uint8Array): void {
    if (!this.#requests.add(request, plain)) this.send({ id: request.id, error: tooManyAtOnce });
  }

  /** Of an older channel it may be out of date. */
  #takePage(channel: LinkChannel, { gen, front, ready }: JsonObject): void {
    if (channel !== this.#current() || !isGeneration(gen)) return;
    if (typeof front !== 'boolean' || typeof ready !== 'boolean') return;
    const known = this.#page;
    if (known && (gen < known.gen || (gen === known.gen && front === known.front && ready === known.ready))) return;
    this.#page = { gen, front, ready };
    tellPhonePage(this.parts.bus, this.deviceId, this.#page);
  }

  #takeHop(channel: LinkChannel, { id, phase, gen, front }: JsonObject): void {
    if (typeof id !== 'number' || (phase !== 'posted' && phase !== 'page')) return;
    if (!isGeneration(gen) || typeof front !== 'boolean') return;
    const call = this.#calls.metaOf(id);
    if (call?.signal && call.channel === channel && call.method === 'sync.lists')
      tellListsHop(call.signal, phase, { gen, front });
  }

  #drop(channel: LinkChannel, isOverLimit: boolean): void {
    const count = this.#channels.length;
    this.#channels = this.#channels.filter((other) => other.channel !== channel);
    if (this.#channels.length === count) return;
    if (isOverLimit) {
      const text = 'The meeting server reached its daily transfer limit.';
      this.#calls.close(new OstrelError('rate_limited', text), (call) => call.isFile && call.channel === channel);
    }
    this.#calls.close(dropped(), (call) => call.channel === channel);
    if (this.closed || this.#current()) return;
    this.#calls.close(dropped());
    this.closed = true;
    for (const listener of this.#onClose) attempt(listener);
    this.parts.onEnded(this);
  }
}

function isGeneration(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}

/** The phone's own code stays in the cause: "off" is none of ours. */
function refusalIn(error: unknown): OstrelError {
  const { code, message, details } = asObject(error);
  return new OstrelError(isErrorCode(code) ? code : 'conflict', asText(message) || 'The phone refused it.', {
    details: isPlainObject(details) ? details : undefined,
    cause: code,
  });
}

interface PhoneRequest {
  id: number;
  method: string;
  /** The whole request, or its bytes. */
  given: unknown;
}

interface Running {
  id: number;
  lane: Lane;
  isSlow: boolean;
}

/** The requests for one method. */
interface Lane {
  /** With their sizes. */
  waiting: Map<PhoneRequest, number>;
  running: Set<Running>;
  unsentBytes: number;
  largestAnswer: number;
}

/**
 * What a phone asks for counts until its answer has left. So whoever asks for many files at once over a slow line has
 * requests waiting here, and not all of their answers. Each method has a room of its own: short questions wait for no files.
 */
class PhoneRequests {
  readonly #lanes = new Map<string, Lane>();
  readonly #running = new Set<Running>();
  #waitingBytes = 0;
  #look: unknown;

  constructor(
    private readonly timers: Timers,
    private readonly begin: (request: unknown) => void,
  ) {}

  /** Says whether there is room for one more. `plain`: as it came. */
  add(request: PhoneRequest, plain: Uint8Array): boolean {
    const bytes = leastBytes + plain.length;
    if (this.#waitingBytes + bytes > maxWaitingBytes) return false;
    const lane = this.#laneOf(request.method);
    lane.waiting.set(request, bytes);
    this.#waitingBytes += bytes;
    this.#advance(lane);
    // Read, it may take many times the room.
    if (lane.waiting.has(request)) request.given = plain;
    return true;
  }

  /** Gives the function to call once the answer has left. */
  answered(id: number, bytes: number): (() => void) | undefined {
    const request = [...this.#running].find((running) => running.id === id);
    if (!request) return undefined;
    const { lane } = request;
    for (const running of [this.#running, lane.running]) running.delete(request);
    lane.unsentBytes += bytes;
    lane.largestAnswer = Math.max(lane.largestAnswer, bytes);
    // The hub counts it until this round is over.
    if (this.#waitingBytes > 0) setImmediate(() => this.#advanceAll());
    return () => {
      lane.unsentBytes -= bytes;
      this.#advanceAll();
    };
  }

  #laneOf(method: string): Lane {
    const name = this.#lanes.has(method) || this.#lanes.size < maxLanes ? method : '';
    const lane = this.#lanes.get(name) ?? { waiting: new Map(), running: new Set(), unsentBytes: 0, largestAnswer: 0 };
    this.#lanes.set(name, lane);
    return lane;
  }

  #advanceAll(): void {
    for (const [name, lane] of this.#lanes) {
      this.#advance(lane);
      if (lane.running.size + lane.unsentBytes + lane.waiting.size === 0) this.#lanes.delete(name);
    }
  }

  #advance(lane: Lane): void {
    for (const [request, bytes] of lane.waiting) {
      if (this.#running.size >= maxRunning || !this.#hasRoom(lane)) return;
      lane.waiting.delete(request);
      this.#waitingBytes -= bytes;
      const begun = { id: request.id, lane, isSlow: false };
      for (const running of [this.#running, lane.running]) running.add(begun);
      this.begin(request.given);
    }
  }

  #hasRoom({ running, unsentBytes, largestAnswer }: Lane): boolean {
    if (running.size >= maxRunningOfMethod || unsentBytes >= roomOfMethod) return false;
    const soon = [...running].filter(({ isSlow }) => !isSlow).length * largestAnswer;
    if (unsentBytes + soon < roomOfMethod) return true;
    this.#look ??= this.timers.set(() => this.#lookAgain(), slowMs);
    return false;
  }

  #lookAgain(): void {
    this.#look = undefined;
    for (const request of this.#running) request.isSlow = true;
    this.#advanceAll();
  }
}
