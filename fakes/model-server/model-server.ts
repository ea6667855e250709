import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { errorText } from '../../common/errors.ts';
import { asObject, asText, tryParseJson } from '../../common/json.ts';
import { Answer } from './answer.ts';
import type { Decider } from './decision-api.ts';
import { agreeable, decisionQuestion } from './decision-api.ts';
import { echo } from './echo.ts';
import { embeddingsAnswer } from './embeddings.ts';
import { conversationFault, type HttpRequest, type ModelRequest, modelRequest, tokensOf } from './model-request.ts';
import { ModelShelf, type ServedModel } from './model-shelf.ts';
import type { PlanUsage } from './plan-endpoint.ts';
import { planHeaders, planPath, planRefusal } from './plan-endpoint.ts';
import { refuse, sendJson } from './refuse.ts';
import { noModel, type Service } from './services/service.ts';
import { type ServiceName, services } from './services/services.ts';
import type { Refusal, Reply, Responder } from './steps.ts';
import { chatWire } from './wires/chat.ts';
import { geminiWire } from './wires/gemini.ts';
import { messagesWire } from './wires/messages.ts';
import { responsesWire } from './wires/responses.ts';
import type { Wire } from './wires/wire.ts';

export const fakeModelKey = 'sk-fake-0123456789abcdefghijklmnop';

const wires = { messages: messagesWire, responses: responsesWire, chat: chatWire, gemini: geminiWire };
const wireAt: Record<string, ModelRequest['wire']> = {
  messages: 'messages',
  responses: 'responses',
  completions: 'chat',
  generateContent: 'gemini',
  streamGenerateContent: 'gemini',
};

export interface ModelServerOptions {
  port?: number;
  /** Whose rules it enforces, and in whose manner it answers. Without one it forgives what real services refuse. */
  service?: ServiceName;
  /** The keys that it accepts. An empty list asks for none, like a local server. */
  keys?: string[];
  models?: ServedModel[];
  /** A larger request overflows. */
  contextTokens?: number;
  /** The pause between the pieces of an echo. */
  paceMs?: number;
  respond?: Responder;
}

/**
 * A model provider on 127.0.0.1 that speaks all three wires and Gemini's, and is a decision API and a ChatGPT plan besides.
 * A request gets the next reply queued with `reply`, else what `respond` gives, else an echo.
 */
export class ModelServer {
  /** The requests for an answer that passed the key check, in order. */
  readonly requests: ModelRequest[] = [];
  /** Every request: listings and refused ones too. */
  readonly traffic: HttpRequest[] = [];
  readonly shelf: ModelShelf;
  keys: string[];
  /** The models that are listed and yet refused, as for a key that may not use them. */
  withheld: string[] = [];
  respond?: Responder;
  /** Comes before everything else, on every path: a provider that is down, or a listing that hangs. */
  intercept?: (request: HttpRequest) => Refusal | { hang: true } | undefined | Promise<Refusal | undefined>;
  /** Answers the requests to the decision API. */
  decide: Decider = agreeable;
  /** Answers the requests for embeddings. */
  embed = embeddingsAnswer;
  /** What the plan's endpoint reports in its headers. */
  planUsage: PlanUsage = {};
  readonly #queue: (Reply | Responder)[] = [];
  readonly #arrivals = new EventEmitter().setMaxListeners(0);
  readonly #http = createServer((request, response) => {
    this.#serve(request, response).catch((error) =>
      refuse(response, chatWire, { status: 500, message: errorText(error) }),
    );
  });
  readonly #service?: Service;
  #port = 0;
  #taken = 0;

  private constructor(private readonly options: ModelServerOptions) {
    this.keys = options.keys ?? [fakeModelKey];
    this.respond = options.respond;
    this.#service = options.service && services[options.service];
    const models = options.models ?? this.#service?.models ?? ['fake-model'];
    this.shelf = new ModelShelf(models, options.contextTokens ?? 1_048_576);
  }

  static async start(options: ModelServerOptions = {}): Promise<ModelServer> {
    const server = new ModelServer(options);
    await once(server.#http.listen(options.port ?? 0, '127.0.0.1'), 'listening');
    server.#port = (server.#http.address() as AddressInfo).port;
    return server;
  }

  get origin(): string {
    return `http://127.0.0.1:${this.#port}`;
  }

  /** An account's `baseUrl`. Any other path before the endpoint's name does as well. */
  get baseUrl(): string {
    return `${this.origin}/v1`;
  }

  get key(): string | undefined {
    return this.keys[0];
  }

  /** Queues one reply for each of the next requests. */
  reply(...replies: (Reply | Responder)[]): this {
    this.#queue.push(...replies);
    return this;
  }

  /** The next request for an answer that this has not given yet; waits for it when it has not come. */
  async nextRequest(): Promise<ModelRequest> {
    const index = this.#taken++;
    for (;;) {
      const request = this.requests[index];
      if (request) return request;
      await once(this.#arrivals, 'request');
    }
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.#http.close(resolve));
    this.#http.closeAllConnections();
    await closed;
  }

  async #serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const http = await readRequest(incoming, response);
    this.traffic.push(http);
    const wireName = http.method === 'POST' ? wireAt[http.path.split(/[/:]/).at(-1) ?? ''] : undefined;
    const wire = this.#wire(wireName ?? ('anthropic-version' in http.headers ? 'messages' : 'chat'));
    const isPlan = http.path === planPath;
    if (isPlan) for (const header of planHeaders(this.planUsage)) response.setHeader(...header);
    const refusal =
      (await this.intercept?.(http)) ?? this.#keyRefusal(http) ?? (isPlan ? planRefusal(http) : undefined);
    if (refusal) return 'hang' in refusal ? undefined : refuse(response, wire, refusal);
    if (http.method === 'POST' && http.path.endsWith('/divaduriv')) return this.#serveDecision(http, response);
    if (http.path.endsWith('/embeddings')) return sendJson(response, 200, this.embed(http.body));
    if (!wireName) {
      const model = asText(http.body.model);
      const body = this.withheld.includes(model) ? undefined : this.shelf.answer(http);
      if (body) return sendJson(response, 200, body);
      return refuse(response, wire, model ? this.#noModel(model) : { status: 404 });
    }

    const request = modelRequest(http, wireName, wire.read(http.body));
    const id = String(this.requests.push(request));
    this.#arrivals.emit('request');
    const reply = this.#requestRefusal(request) ?? (await this.#replyTo(request));
    await new Answer(id, wire, request, response, [reply].flat(), this.#service?.manner).play();
  }

  #wire(name: ModelRequest['wire']): Wire {
    const { errorBody = wires[name].errorBody } = this.#service ?? {};
    return { ...wires[name], errorBody };
  }

  #serveDecision(http: HttpRequest, response: ServerResponse): void {
    const reply = this.decide(decisionQuestion(http));
    if ('answer' in reply) sendJson(response, 200, { answers: { q: reply.answer } });
    else if (!('hang' in reply)) refuse(response, chatWire, reply);
  }

  async #replyTo(request: ModelRequest): Promise<Reply> {
    const next = this.#queue.shift() ?? this.respond;
    return (typeof next === 'function' ? await next(request) : next) ?? echo(request, this.options.paceMs);
  }

  #keyRefusal({ key = '' }: HttpRequest): Refusal | undefined {
    if (this.keys.length === 0 || this.keys.includes(key)) return undefined;
    if (this.#service?.badKey) return this.#service.badKey;
    // Real providers quote the key too, so whoever shows this text is caught.
    return { status: 401, message: `Incorrect API key provided: ${key}` };
  }

  #noModel(model: string): Refusal {
    return (this.#service?.noModel ?? noModel)(model);
  }

  #requestRefusal(request: ModelRequest): Refusal | undefined {
    if (this.withheld.includes(request.model)) return this.#noModel(request.model);
    const broken = this.#service?.rules.find((rule) => rule.isBroken(request));
    if (broken) return broken.refusal;
    const fault = halfPair.test(request.raw) ? 'The request body is not valid JSON.' : conversationFault(request);
    if (fault) return { status: 400, message: fault };
    const [held, needed] = [this.options.contextTokens, tokensOf(request.raw)];
    return held !== undefined && needed > held ? { overflow: { held, needed } } : undefined;
  }
}

/** Half a surrogate pair, which no service takes. Node writes it as an escape, and whole pairs as they are. */
const halfPair = /(?<!\\)(?:\\\\)*\\ud[89a-f]/;

async function readRequest(incoming: IncomingMessage, response: ServerResponse): Promise<HttpRequest> {
  const closed = new Promise<void>((resolve) => response.once('close', resolve));
  const { method = 'GET', url = '/', headers } = incoming;
  const raw = await readText(incoming);
  const key =
    asText(headers['x-api-key'] ?? headers['x-goog-api-key']) || headers.authorization?.replace(/^Bearer /, '');
  return { method, path: url.replace(/\?.*/, ''), headers, key, raw, body: asObject(tryParseJson(raw)), closed };
}
