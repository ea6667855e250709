import { errorData } from '../../../common/error-data.ts';
import { type ErrorData, errorText, OstrelError } from '../../../common/errors.ts';
import { isId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { lostAnswers } from '../../../common/methods/changing-methods.ts';
import {
  type CallerScope,
  isAgentOrScript,
  isTrustedScope,
  type RpcFrame,
  type RpcReply,
  tooManyAtOnce,
} from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { buildRpcRegistry } from '../../rpc/registrars.ts';
import type { Services } from '../../services.ts';
import { AttachedClient } from './attached-client.ts';
import { dispatch } from './dispatch.ts';
import { EventForwarder } from './events/event-forwarder.ts';
import { readRequest } from './read-request.ts';
import type { RpcConnection } from './rpc-connection.ts';
import type { RpcContext } from './rpc-context.ts';
import type { RpcExtras } from './rpc-extras.ts';
import type { RpcRegistry } from './rpc-registry.ts';
import { unreadNote } from './unread-params.ts';

const maxInFlight = 64;

const noPagesHere: ErrorData = { code: 'forbidden', message: 'Pages reach the app only in its window.' };

/** Shorter ones leave enough to others by themselves. */
const longMs = 10;

/** Plenty for files that go up side by side: each piece is answered before the next one comes. */
const mostHeld = 32 * mebibyte;
/** What a number, a key or an empty list takes, at least. */
const valueBytes = 16;

const namespace = 'answered_calls';

/** Where requests of every transport meet their handlers, and where events leave the runtime. */
export class RpcHub {
  readonly #events: EventForwarder;
  readonly #answered: AnsweredCalls;
  readonly #held = new HeldRequests();
  readonly #time = new ColleaguesTime();

  constructor(
    private readonly services: Services,
    private readonly extras: RpcExtras,
    private readonly registry: RpcRegistry = buildRpcRegistry(),
  ) {
    this.#events = new EventForwarder(services);
    this.#answered = new AnsweredCalls(services);
  }

  get size(): number {
    return this.#events.clients.size;
  }

  methods(): string[] {
    return this.registry.methods();
  }

  /** Gives the function that detaches the connection and closes it. */
  attach(connection: RpcConnection, scope: CallerScope): () => void {
    const client = new AttachedClient(connection, scope, this.services.log, () => this.#events.remove(client));
    this.#events.add(client);
    connection.onClose(() => client.detach());
    connection.onMessage((frame) => this.#receive(client, frame));
    return () => client.drop();
  }

  /** Pages that agents wrote share the window's connection, and have the rights of a script there. */
  #pagesOf(client: AttachedClient): AttachedClient | undefined {
    if (client.scope.kind !== 'owner') return undefined;
    client.pages ??= this.#attachPages(client);
    return client.pages;
  }

  #attachPages(client: AttachedClient): AttachedClient {
    const send = (frame: RpcFrame) => client.send('event' in frame ? { ...frame, page: true } : frame);
    const connection = { send, close: () => client.drop() };
    const pages = new AttachedClient(connection, { kind: 'owner', page: true }, this.services.log, () =>
      this.#events.remove(pages),
    );
    this.#events.add(pages);
    client.signal.addEventListener('abort', () => pages.detach(), { once: true });
    return pages;
  }

  /** A call from inside the process, under the same rules. Fails only with an `OstrelError`. */
  async call(method: string, params: unknown, scope: CallerScope): Promise<unknown> {
    const context = this.#context({ scope, topics: new Set(), signal: new AbortController().signal });
    try {
      return await dispatch(this.registry, method, params, context);
    } catch (error) {
      if (error instanceof OstrelError) throw error;
      const { code, message, ...options } = this.#failure(method, error);
      throw new OstrelError(code, message, options);
    }
  }

  close(): void {
    for (const client of this.#events.clients) client.drop();
    this.#events.stop();
  }

  #receive(client: AttachedClient, frame: unknown): void {
    const request = client.closed ? undefined : readRequest(frame);
    if (!request) return;
    const caller = request.page ? this.#pagesOf(client) : client;
    if (!caller) client.send({ id: request.id, error: noPagesHere });
    else {
      const release = caller.inFlight < maxInFlight && this.#held.hold(caller.scope, request);
      if (release) this.#begin(caller, request, release);
      else client.send({ id: request.id, error: tooManyAtOnce });
    }
  }

  #begin(client: AttachedClient, request: JsonObject & { id: number }, release: () => void): void {
    const { scope } = client;
    client.inFlight++;
    const answer = () =>
      void this.#answer(client, request.id, request).finally(() => {
        client.inFlight--;
        release();
      });
    if (scope.kind === 'person') this.#time.give(scope.personId, answer);
    else answer();
  }

  async #answer(client: AttachedClient, id: number, { method, params, once }: JsonObject): Promise<void> {
    const heldBefore = method === 'events.subscribe' ? new Set(client.topics) : undefined;
    const rule = this.registry.ruleOf(String(method));
    const isLongList = rule?.isLongList;
    const note = rule && isAgentOrScript(client.scope) ? unreadNote(String(method), rule.params, params) : undefined;
    let answered = false;
    const reply = (frame: RpcReply) => {
      if (!answered) client.send(frame, isLongList);
      answered = true;
    };
    const replyNow = (result?: unknown) => reply({ id, result: result ?? null, ...(note && { note }) });
    try {
      const onlyOnce = this.#answered.named(client.scope, method, once);
      replyNow(await dispatch(this.registry, method, params, this.#context(client, replyNow, onlyOnce)));
    } catch (error) {
      reply({ id, error: this.#failure(method, error) });
    }
    if (heldBefore) this.#events.catchUp(client, (topic) => client.topics.has(topic) && !heldBefore.has(topic));
  }

  #context(
    caller: Pick<RpcContext, 'scope' | 'topics' | 'signal'>,
    replyNow?: RpcContext['replyNow'],
    onlyOnce?: RpcContext['onlyOnce'],
  ): RpcContext {
    const { services, extras } = this;
    const { scope, topics } = caller;
    const secure = isTrustedScope(scope);
    return {
      scope,
      services,
      extras,
      topics,
      secure,
      replyNow,
      onlyOnce,
      get signal() {
        return caller.signal;
      },
    };
  }

  #failure(method: unknown, error: unknown): ErrorData {
    if (!(error instanceof OstrelError)) {
      const name = typeof method === 'string' ? method : '?';
      this.services.log.error('rpc handler failed', { method: name, error: this.#masked(error).slice(0, 500) });
    }
    return errorData(error);
  }

  #masked(error: unknown): string {
    try {
      const text = errorText(error);
      return this.services.secrets.redact(text);
    } catch {
      return '[redacted]';
    }
  }
}

/** After each long step for a colleague, as much time is everybody else's: one could hold the runtime up by many others. */
class ColleaguesTime {
  readonly #turns = new Map<string, Turn>();

  /** Begins the step, now or after those that wait already. */
  give(personId: string, step: () => void): void {
    const turn = this.#turns.get(personId) ?? { restsUntil: 0, waiting: [] };
    this.#turns.set(personId, turn);
    turn.waiting.push(step);
    if (turn.waiting.length === 1) this.#next(personId, turn);
  }

  #next(personId: string, turn: Turn): void {
    for (let step = turn.waiting[0]; step; step = turn.waiting[0]) {
      const start = performance.now();
      if (start < turn.restsUntil) {
        unrefTimers.set(() => this.#next(personId, turn), turn.restsUntil - start);
        return;
      }
      step();
      turn.waiting.shift();
      const end = performance.now();
      if (end - start > longMs) turn.restsUntil = end + (end - start);
    }
  }
}

/** What requests keep in memory until they are answered. Those of one person's pages and phones have room together. */
class HeldRequests {
  readonly #held = new Map<string, number>();

  /** Gives the function to call with the answer, or nothing when there is no room. */
  hold(scope: CallerScope, request: JsonObject): (() => void) | undefined {
    // On this computer, whoever has the owner's token needs no request to fill its memory.
    if (scope.kind === 'owner') return () => {};
    const caller = callerId(scope);
    const [held, bytes] = [this.#held.get(caller) ?? 0, bytesIn(request)];
    if (held + bytes > mostHeld) return undefined;
    this.#held.set(caller, held + bytes);
    return () => {
      const left = (this.#held.get(caller) ?? 0) - bytes;
      if (left > 0) this.#held.set(caller, left);
      else this.#held.delete(caller);
    };
  }
}

/** About what the value takes, however deep it is. */
function bytesIn(value: unknown): number {
  let bytes = 0;
  for (const left = [value]; left.length > 0; ) {
    const one = left.pop();
    bytes += valueBytes + (typeof one === 'string' ? one.length : 0);
    if (typeof one !== 'object' || one === null) continue;
    if (!Array.isArray(one)) for (const key of Object.keys(one)) bytes += key.length;
    for (const inner of Object.values(one)) left.push(inner);
  }
  return bytes;
}

interface Turn {
  restsUntil: number;
  waiting: (() => void)[];
}

/** What calls that make something have answered. Sent again under its id, such a call gives that and makes nothing. */
class AnsweredCalls {
  readonly #running = new Map<string, Promise<unknown>>();

  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  /** Nothing for a call without such an id, or one that may be carried out again. */
  named(scope: CallerScope, method: unknown, once: unknown): RpcContext['onlyOnce'] {
    if (typeof method !== 'string' || !isId(once, 'once')) return undefined;
    if (!['once', 'secret'].includes(lostAnswers[method] ?? '')) return undefined;
    return (work) => this.#run(JSON.stringify([callerId(scope), method, once]), work);
  }

  #run(key: string, work: () => Promise<unknown>): Promise<unknown> {
    const stored = this.services.kv.get<{ result: unknown }>(namespace, key);
    if (stored) return Promise.resolve(stored.result);
    const running = this.#running.get(key) ?? this.#runOnce(key, work);
    this.#running.set(key, running);
    return running;
  }

  async #runOnce(key: string, work: () => Promise<unknown>): Promise<unknown> {
    const { kv, clock } = this.services;
    try {
      const result = (await work()) ?? null;
      kv.deleteOlder(namespace, clock.now() - dayMs);
      kv.set(namespace, key, { result }, clock.now());
      return result;
    } finally {
      this.#running.delete(key);
    }
  }
}

function callerId(scope: CallerScope): string {
  if (scope.kind === 'device') return scope.deviceId;
  if (scope.kind === 'person') return scope.personId;
  if (scope.kind === 'external') return scope.memberId;
  return scope.agentId ?? '';
}
