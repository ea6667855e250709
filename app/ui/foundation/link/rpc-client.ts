import { signal } from '@preact/signals';
import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { ErrorData } from '../../../../common/errors.ts';
import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import type { CallArguments, Method, Result, Sent } from '../../../../common/methods/methods.ts';
import { PendingCalls } from '../../../../common/pending-calls.ts';
import { maxRequestBytes, type RpcRequest } from '../../../../common/rpc.ts';
import { shortMarks } from '../../../../common/text/short-marks.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { isPcWindow } from '../platform.ts';
import type { Refusal } from './access-mark.ts';
import { lostAnswers } from './lost-answers.ts';
import type { PageEvents } from './page-events.ts';
import { isPassingFailure, linkLost, RpcError } from './rpc-error.ts';
import { pressOf } from './unanswered-presses.ts';

/** One connection to the runtime, whatever carries it. Its carrier hands incoming frames to `receiveFrame`. */
export interface Link {
  send(request: RpcRequest): void;
  closed: Promise<void>;
  /** Closes it if it is dead, though nothing has said so. */
  check?(soon?: boolean): void;
}

/** Resolves once the link is established. */
type OpenLink = (client: RpcClient) => Promise<Link>;

/** Nothing for a call that is left to the runtime. `ask` makes the call there, with other parameters if given. */
export type StandIn = (
  method: Method,
  params: unknown,
  ask: (params?: unknown) => Promise<unknown>,
) => Promise<unknown> | undefined;

interface CallState {
  sent: boolean;
  /** For a call that may arrive twice: what is sent again when the link is lost before its answer. */
  again?: RpcRequest;
  madeAt: number;
}

const linkOpened = 'link.open';
/** A phone may sleep for hours after a press. By then a stop would end other work, and a task may be open again. */
const longestAgainMs = 2 * minuteMs;

/** Calls, events and topics over one link at a time, which it opens again whenever it is lost. */
export class RpcClient {
  readonly status = signal<'connecting' | 'open' | 'closed'>('connecting');
  /** Why the runtime turned this browser away, until it answers again. */
  readonly refused = signal<Refusal | null>(null);
  /** The name of the PC whose runtime is too old for this page. */
  readonly outdated = signal<string | null>(null);
  /** Answers in the runtime's place, also while there is no link. */
  standIn?: StandIn;
  /** For what the person does: while no link can be had, they are told at once, and not on another screen. */
  isPress?: (method: string) => boolean;
  /** Whether the person has done by now what a call was refused for: it is made again. */
  mendRefusal?: (error: unknown) => Promise<boolean>;

  readonly #calls = new PendingCalls<CallState>({
    timers: unrefTimers,
    timeout: () => new RpcError({ code: 'timeout', message: 'Tamsel did not answer in time.' }),
  });
  readonly #queue = new RequestQueue<RpcRequest>();
  readonly #topics = new HeldTopics();
  readonly #listeners = new Listeners();
  #lastId = 0;
  #link?: Link;
  #wake?: () => void;
  /** Since when there is no link, or the device is awake again. */
  #triedSince = Date.now();

  /** The desktop's runtime may still be starting: until it was first reached, calls wait without a limit. */
  #awaitsStart = isPcWindow;

  get isOpen(): boolean {
    return this.status.value === 'open';
  }

  /** While the link is down, a call waits some seconds for it and then fails as "unavailable". */
  call<Name extends Method>(method: Name, ...params: CallArguments<Name>): Promise<Result<Name>>;
  /** Fails as "timeout" when no answer has come within the limit; the runtime may still carry it out. */
  call<Name extends Method>(method: Name, params: Sent<Name>, limitMs: number): Promise<Result<Name>>;
  call<Name extends Method>(method: Name, params?: Sent<Name>, limitMs?: number): Promise<Result<Name>> {
    const ask = (sent: unknown = params) => this.callOver(this.#link, method, sent as Sent<Name>, limitMs);
    const answer = (this.standIn?.(method, params, ask) as Promise<Result<Name>> | undefined) ?? ask();
    return answer.catch(async (error) => {
      if (await this.mendRefusal?.(error)) return this.call(method, params as Sent<Name>, limitMs as number);
      throw error;
    });
  }

  /** For a link that is still being opened. */
  callOver<Name extends Method>(
    link: Link | undefined,
    method: Name,
    params?: Sent<Name>,
    limitMs?: number,
  ): Promise<Result<Name>> {
    const press = pressOf(method, params);
    const answer = this.#ask(link, { method, params, once: press?.once }, limitMs);
    if (press) answer.then(press.settle, (error) => !isPassingFailure(error) && press.settle());
    return answer as Promise<Result<Name>>;
  }

  /** For a page that an agent wrote: it may do what a script may, whoever has it open. */
  callForPage(method: string, params?: unknown): Promise<unknown> {
    return this.#ask(this.#link, { method, params, page: true });
  }

  /** What such a page may hear of the topics that were asked for by `callForPage`. */
  onForPage(event: string, listener: (data: unknown) => void): () => void {
    return this.#listeners.add(`page ${event}`, listener);
  }

  #ask(link: Link | undefined, asked: Omit<RpcRequest, 'id'>, limitMs?: number): Promise<unknown> {
    const meta: CallState = { sent: false, madeAt: Date.now() };
    return this.#calls.call(
      (id) => {
        const request: RpcRequest = dropUndefined({ id: Number(id), ...asked });
        checkSize(request);
        if (asked.once || lostAnswers[asked.method] === 'again') meta.again = request;
        if (link) this.#send(link, request);
        else this.#wait(request);
      },
      { id: ++this.#lastId, meta, deadline: limitMs },
    );
  }

  #wait(request: RpcRequest): void {
    const expire = () => this.#calls.refuse(request.id, linkLost());
    const since = this.isPress?.(request.method) ? this.#triedSince : undefined;
    this.#queue.add(request, this.#awaitsStart ? undefined : expire, since);
  }

  on<Name extends keyof PageEvents>(event: Name, listener: (data: PageEvents[Name]) => void): () => void {
    return this.#listeners.add(event, listener);
  }

  /** Runs at the first opening and after every loss, when the held topics have been asked for again. */
  onOpen(listener: () => void): () => void {
    return this.#listeners.add(linkOpened, listener);
  }

  subscribe(topics: readonly string[]): void {
    this.#tellTopics('events.subscribe', this.#topics.hold(topics));
  }

  unsubscribe(topics: readonly string[]): void {
    this.#tellTopics('events.unsubscribe', this.#topics.release(topics));
  }

  /** Keeps a link open for the life of the page. */
  async start(openLink: OpenLink): Promise<never> {
    for (let failures = 1; ; failures++) {
      const woken = new Promise<void>((resolve) => (this.#wake = resolve));
      const link = await openLink(this).catch(() => undefined);
      if (link) {
        failures = 1;
        this.#opened(link);
        await link.closed;
      }
      this.#lost();
      const delay = backoffDelay(failures, this.refused.value ? backoffTable.page : backoffTable.front);
      await Promise.race([woken, new Promise((resolve) => setTimeout(resolve, delay))]);
    }
  }

  /** On a link that outlives the page, an earlier page's answers must not fit this one's calls. */
  skipIds(): void {
    if (this.#lastId < 2) this.#lastId = 1 + Math.floor(Math.random() * 2 ** 40);
  }

  /**
   * The next attempt to connect does not wait for its turn, and a link that seems to be open shows that it is: `soon`, when the
   * device says that it has no network.
   */
  wake(soon?: boolean): void {
    this.#triedSince = Date.now();
    this.#wake?.();
    this.#link?.check?.(soon);
  }

  receiveFrame(data: unknown): void {
    const frame = shortMarks(typeof data === 'string' ? tryParseJson(data) : data);
    if (!isPlainObject(frame)) return;
    const { event, id, error } = frame;
    if (typeof event === 'string') this.#listeners.tell(frame.page ? `page ${event}` : event, frame.data);
    else if (typeof id !== 'number' || 'method' in frame) return;
    else if (error) this.#calls.refuse(id, new RpcError(error as ErrorData));
    else this.#calls.answer(id, frame.result);
  }

  #send(link: Link, request: RpcRequest): void {
    const call = this.#calls.metaOf(request.id);
    // Its time ran out in the queue, and the caller was told that it failed.
    if (!call) return;
    call.sent = true;
    link.send(request);
  }

  /** Topics go first: an event between a read and its subscription would be lost. */
  #opened(link: Link): void {
    this.#link = link;
    this.#awaitsStart = false;
    this.#tellTopics('events.subscribe', this.#topics.all);
    for (const request of this.#queue.take()) this.#send(link, request);
    this.status.value = 'open';
    this.#listeners.tell(linkOpened);
  }

  #lost(): void {
    if (this.#link) this.#triedSince = Date.now();
    this.#link = undefined;
    this.status.value = 'closed';
    const oldest = Date.now() - longestAgainMs;
    this.#calls.close(linkLost, ({ sent, again, madeAt }) => sent && (!again || madeAt < oldest));
    for (const { meta } of this.#calls.waiting()) {
      if (meta.sent && meta.again) this.#wait(meta.again);
      meta.sent = false;
    }
  }

  #tellTopics(method: 'events.subscribe' | 'events.unsubscribe', all: string[]): void {
    if (!this.#link) return;
    for (const topics of topicBatches(all)) {
      this.call(method, { topics }).catch((error) => this.isOpen && console.warn(`[rpc] ${method} failed`, error));
    }
  }
}

/** The runtime answers a larger frame by closing the link, and an outbox would send it again for ever. */
function checkSize(request: RpcRequest): void {
  if (new TextEncoder().encode(JSON.stringify(request)).length <= maxRequestBytes) return;
  throw new RpcError({ code: 'bad_request', message: 'This is too large to send.' });
}

const limitMs = 8000;

/** What waits for the link to open, each entry for a limited time. */
class RequestQueue<Request> {
  readonly #timers = new Map<Request, ReturnType<typeof setTimeout> | undefined>();

  /** Without `onExpiry` the entry has no limit; else its time runs from `since`. */
  add(request: Request, onExpiry?: () => void, since = Date.now()): void {
    const expire = () => {
      this.#timers.delete(request);
      onExpiry?.();
    };
    this.#timers.set(request, onExpiry && setTimeout(expire, since + limitMs - Date.now()));
  }

  /** All entries, in the order they were added. */
  take(): Request[] {
    const requests = [...this.#timers.keys()];
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    return requests;
  }
}

/** The fewest that the runtime takes in one call from any caller of the page. */
const topicsPerCall = 40;

/** Counts the holders of each topic, since several views hear the same one without knowing of each other. */
class HeldTopics {
  readonly #holders = new Map<string, number>();

  get all(): string[] {
    return [...this.#holders.keys()];
  }

  /** Gives the topics that nobody held before. */
  hold(topics: readonly string[]): string[] {
    return topics.filter((topic) => {
      const holders = this.#holders.get(topic) ?? 0;
      this.#holders.set(topic, holders + 1);
      return holders === 0;
    });
  }

  /** Gives the topics that nobody holds any more. */
  release(topics: readonly string[]): string[] {
    return topics.filter((topic) => {
      const holders = this.#holders.get(topic) ?? 0;
      if (holders > 1) this.#holders.set(topic, holders - 1);
      return holders === 1 && this.#holders.delete(topic);
    });
  }
}

function topicBatches(topics: readonly string[]): string[][] {
  const count = Math.ceil(topics.length / topicsPerCall);
  return Array.from({ length: count }, (_, nth) => topics.slice(nth * topicsPerCall, (nth + 1) * topicsPerCall));
}

/** Listeners by name. They run in the order added, and one that throws does not stop the others. */
class Listeners {
  readonly #byName = new Map<string, Set<(data: never) => void>>();

  add(name: string, listener: (data: never) => void): () => void {
    const listeners = this.#byName.get(name) ?? new Set();
    this.#byName.set(name, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  tell(name: string, data?: unknown): void {
    for (const listener of [...(this.#byName.get(name) ?? [])]) {
      try {
        listener(data as never);
      } catch (error) {
        console.error(`[rpc] listener for ${name} failed`, error);
      }
    }
  }
}
