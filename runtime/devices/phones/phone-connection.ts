import { attempt } from '../../../common/attempt.ts';
import { errorText, isErrorCode, OstrelError } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import { type RpcFrame, tooManyAtOnce } from '../../../common/rpc.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { EventBus } from '../../storage/event-bus.ts';
import { type LinkChannel, type Packed, pack } from '../link/link-channel.ts';
import type { PeerAnswer, PeerCallOptions } from '../link/peer-rpc.ts';
import { type PhoneRequest, PhoneRequests } from './phone-requests.ts';
import { type PhonePage, tellListsHop, tellPhonePage } from './phone-signals.ts';
import type { PhonePath } from './phone-traffic.ts';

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
