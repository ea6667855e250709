import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { errorData } from '../../../common/error-data.ts';
import { errorText, isErrorCode, OstrelError } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { manyValues } from '../../net/incoming/json-values.ts';
import { peerRule } from '../company/company-rights.ts';
import { CallLanes, type LanedCall } from './call-lanes.ts';
import { type LinkChannel, pack } from './link-channel.ts';
import { messageFrom } from './message-bytes.ts';
import type { PeerHandler } from './peer-method-roles.ts';
import { unknownPeerMethod } from './unknown-peer-method.ts';

/** Callers of this version never come so far: they wait at their end. */
const slowed = { calls: 1000, bytes: 8 * mebibyte };
const tooMuch = { calls: 10_000, bytes: 32 * mebibyte };
/** Between the calls stand answers that what runs here may wait for, and signs of life. */
const lookMs = 5 * secondMs;

interface Waiting {
  settle(answer: JsonObject): void;
  /** The link has dropped. */
  fail(): void;
}

export interface PeerCallOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** What calls need of their link. */
export interface RpcChannel
  extends Pick<LinkChannel, 'closed' | 'post' | 'hasRoom' | 'onMessage' | 'close' | 'pause' | 'resume'> {
  peer: Pick<LinkChannel['peer'], 'id'>;
  onClose(listener: () => void): void;
}

interface RpcOptions {
  timers?: Timers;
  /** What the other side has this one do. It outlasts the link, or a new link would have room for all once more. */
  received?: CallLanes;
  /** The link was closed, since the other side went on sending while its calls had to wait. */
  flooded?(): void;
}

/** A call of the other side, until its answer has left. */
interface ReceivedCall extends LanedCall {
  /** The other side may give the same one twice. */
  id: number;
  ended: AbortController;
  hasBegun: boolean;
}

const defaultTimeoutMs = 2 * minuteMs;
const offline = () =>
  new OstrelError('unavailable', 'The linked device is offline.', { details: { reachable: false } });
const cancelled = () => new OstrelError('cancelled', 'Cancelled.');
const dropped = () =>
  new OstrelError(
    'unavailable',
    'The link dropped while the call ran; on that PC it runs on to its end – its answer did not come back.',
  );
const tooMuchCode = 4429;

/** Calls over one link, in both directions at once. */
export class PeerRpc {
  #lastId = 0;
  readonly #waiting = new Map<number, Waiting>();
  /** This side holds itself to the bounds of the other. */
  readonly #asked = new CallLanes();
  readonly #received = new Set<ReceivedCall>();
  readonly #timers: Timers;
  readonly #lanes: CallLanes;
  readonly #brake: FloodBrake;

  constructor(
    private readonly channel: RpcChannel,
    private readonly handlerOf: (method: string) => PeerHandler | undefined,
    { timers = unrefTimers, received = new CallLanes(), flooded }: RpcOptions = {},
  ) {
    this.#timers = timers;
    this.#lanes = received;
    const end = () => {
      if (channel.closed) return;
      channel.close(tooMuchCode, 'too much at once');
      flooded?.();
    };
    this.#brake = new FloodBrake({ calls: received, channel, timers, flooded: end });
    channel.onMessage((message, plain) => this.#receive(message, plain));
    channel.onClose(() => {
      this.#brake.release();
      this.#end([...this.#received].filter(({ hasBegun }) => !hasBegun));
      for (const { fail } of [...this.#waiting.values()]) fail();
    });
  }

  async call(method: string, params: unknown, { timeoutMs, signal }: PeerCallOptions = {}): Promise<PeerAnswer> {
    if (this.channel.closed) throw offline();
    if (signal?.aborted) throw cancelled();
    const id = ++this.#lastId;
    const ended = new AbortController();
    let call: LanedCall | undefined;
    try {
      const packed = pack({ id, method, params: params ?? null });
      return await new Promise<PeerAnswer>((resolve, reject) => {
        let isSent = false;
        this.#waiting.set(id, {
          settle: ({ result, error }) =>
            error === undefined ? resolve(result as PeerAnswer) : reject(refusalIn(error)),
          fail: () => reject(isSent ? dropped() : offline()),
        });
        const late = () => reject(new OstrelError('timeout', 'The linked device did not answer in time.'));
        const timer = this.#timers.set(late, timeoutMs ?? defaultTimeoutMs);
        ended.signal.addEventListener('abort', () => this.#timers.clear(timer));
        const cancel = () => {
          reject(cancelled());
          // Why it ends counts there too: with a turn that the person stops, its questions go.
          if (isSent) this.#trySend({ cancel: id, error: errorData(signal?.reason) });
        };
        signal?.addEventListener('abort', cancel, { signal: ended.signal });
        const begin = () => {
          if (this.channel.closed) return;
          isSent = true;
          this.channel.post(packed, () => this.#advance());
        };
        call = { method, bytes: packed.bytes, channel: this.channel, begin };
        this.#asked.add(call);
      });
    } catch (error) {
      throw error instanceof OstrelError ? error : offline();
    } finally {
      ended.abort();
      this.#waiting.delete(id);
      if (call) this.#asked.end([call]);
    }
  }

  get isServing(): boolean {
    return this.#received.size > 0;
  }

  /** A link that is dropped on purpose ends what the other side has running here. */
  stop(): void {
    this.endCalls();
    this.channel.close();
  }

  endCalls(): void {
    for (const { ended } of this.#received) ended.abort();
  }

  /** Ends the link once no call has run on it for a moment: one may still be on its way. */
  retire(): void {
    let quietChecks = 0;
    const timer = setInterval(() => {
      quietChecks = this.#waiting.size + this.#received.size > 0 ? 0 : quietChecks + 1;
      if (!this.channel.closed && quietChecks < 2) return;
      clearInterval(timer);
      this.channel.close();
    }, secondMs).unref();
  }

  #receive(message: unknown, plain: Uint8Array): void {
    if (!isPlainObject(message)) return;
    const { id, method, params, cancel, error } = message;
    if (typeof cancel === 'number') this.#cancel(cancel, error ? refusalIn(error) : cancelled());
    else if (typeof id !== 'number') return;
    else if (typeof method === 'string') this.#take(id, method, params, plain);
    else this.#waiting.get(id)?.settle(message);
    this.#brake.check();
  }

  #cancel(id: number, reason: OstrelError): void {
    for (const call of this.#received) if (call.id === id) call.ended.abort(reason);
  }

  #take(id: number, method: string, params: unknown, plain: Uint8Array): void {
    const { channel } = this;
    const bytes = plain.length;
    let given: { params: unknown } | Uint8Array = { params };
    const begin = () => {
      call.hasBegun = true;
      void this.#serve(call, given instanceof Uint8Array ? paramsIn(given) : given.params);
    };
    const call = { id, method, bytes, channel, ended: new AbortController(), hasBegun: false, begin };
    this.#received.add(call);
    this.#lanes.add(call);
    // Read, it may take many times the room.
    if (!call.hasBegun) given = plain;
  }

  async #serve(call: ReceivedCall, params: unknown): Promise<void> {
    const { id, method, bytes, ended } = call;
    let answer: JsonObject;
    try {
      if (ended.signal.aborted) throw cancelled();
      const handler = this.handlerOf(method);
      if (!handler) throw unknownPeerMethod(method);
      if (bytes > peerRule(method).bytes) throw new OstrelError('bad_request', `Too large for ${method}.`);
      answer = { id, result: (await handler(params, this.channel.peer.id, ended.signal)) ?? null };
    } catch (error) {
      answer = { id, error: errorData(error) };
    }
    const left = () => this.#end([call]);
    if (this.channel.closed) return left();
    try {
      this.channel.post(pack(answer), left);
    } catch (error) {
      const message = `The call ran on that PC, but its answer did not come back. ${errorText(error)}`;
      this.#trySend({ id, error: { code: 'bad_request', message } });
      left();
    }
  }

  #end(calls: readonly ReceivedCall[]): void {
    for (const call of calls) this.#received.delete(call);
    this.#lanes.end(calls);
    this.#asked.advance();
    if (!this.channel.closed) this.#brake.check();
  }

  /** The wire may have room again, for both directions. */
  #advance(): void {
    this.#asked.advance();
    this.#lanes.advance();
  }

  #trySend(message: JsonObject): void {
    try {
      this.channel.post(pack(message), () => this.#advance());
    } catch {
      // Whoever waits for it learns that the link has dropped.
    }
  }
}

function paramsIn(plain: Uint8Array): unknown {
  const message = messageFrom(plain, () => manyValues);
  return isPlainObject(message) ? message.params : undefined;
}

function refusalIn(error: unknown): OstrelError {
  const { code, message, retryAfterMs, details } = isPlainObject(error) ? error : {};
  return new OstrelError(isErrorCode(code) ? code : 'internal', typeof message === 'string' ? message : 'It failed.', {
    retryAfterMs: typeof retryAfterMs === 'number' ? retryAfterMs : undefined,
    details: isPlainObject(details) ? details : undefined,
  });
}

interface BrakeParts {
  calls: CallLanes;
  channel: { pause(): void; resume(): void };
  timers: Timers;
  /** The other side sends on, although its calls wait. */
  flooded(): void;
}

/** Slows a link whose calls have to wait, as far as its wire can, and tells of one that sends on regardless. */
class FloodBrake {
  #look: unknown;

  constructor(private readonly parts: BrakeParts) {}

  /** After each message, and each call that is over. */
  check(): void {
    const { calls, channel, timers, flooded } = this.parts;
    if (exceeds(calls.waiting, tooMuch)) flooded();
    else if (exceeds(calls.waiting, slowed)) {
      channel.pause();
      this.#look ??= timers.set(() => this.release(), lookMs);
    } else if (this.#look !== undefined) this.release();
  }

  release(): void {
    this.parts.timers.clear(this.#look);
    this.#look = undefined;
    this.parts.channel.resume();
  }
}

function exceeds(waiting: CallLanes['waiting'], most: CallLanes['waiting']): boolean {
  return waiting.calls > most.calls || waiting.bytes > most.bytes;
}
