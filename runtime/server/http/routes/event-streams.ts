import type { IncomingMessage, ServerResponse } from 'node:http';
import { errorText } from '../../../../common/errors.ts';
import type { CallerScope, RpcFrame } from '../../../../common/rpc.ts';
import { HttpError, requireMethod, securityHeaders } from '../../../net/incoming/answers.ts';
import { countAsKnown } from '../../../net/incoming/bounded-server.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { ExternalAgentAuth } from '../../../org/external/external-agent-auth.ts';
import type { Services } from '../../../services.ts';
import { isTopic } from '../../rpc/events/topics.ts';
import { BaseConnection } from '../../rpc/rpc-connection.ts';
import type { RpcHub } from '../../rpc/rpc-hub.ts';
import { type ConnectionLimits, hasRoomForConnection } from '../connection-limits.ts';
import { encodeOnce } from '../encode-once.ts';
import { maxUnsentBytes } from '../limits.ts';
import { withLineFacts } from '../line-facts.ts';
import { RemovalWatch } from '../removal-watch.ts';
import type { BearerGate } from './bearer-gate.ts';

const places: ConnectionLimits = {
  owner: { each: 16, all: 16 },
  colleague: { each: 4, all: 32 },
  outsider: { each: 2, all: 8 },
};
const maxTopics = 64;
const pingMs = 30_000;
const drainMs = 5000;
const eventBytes = encodeOnce(({ event, data }) => `event: ${event}\ndata: ${JSON.stringify(data ?? null)}\n\n`);

/** `GET /events`: the events of chosen topics as server-sent events. */
export class EventStreams {
  readonly #streams = new Set<EventStream>();
  readonly #removals: RemovalWatch;
  #pings?: NodeJS.Timeout;

  constructor(
    private readonly services: Services,
    private readonly rpc: RpcHub,
    externals: ExternalAgentAuth,
  ) {
    this.#removals = new RemovalWatch(externals, services.log, (isRemoved) =>
      this.closeWhere(({ scope }) => isRemoved(scope)),
    );
  }

  serve(request: IncomingMessage, response: ServerResponse, facts: RequestFacts, admit: BearerGate): void {
    requireMethod(request.method, ['GET'], 'Use GET.');
    const scope = admit(request, facts);
    const topics = readTopics(facts.url);
    const open = [...this.#streams].map((stream) => stream.scope);
    if (!hasRoomForConnection(scope, open, places))
      throw new HttpError(503, 'unavailable', 'Too many event streams. Close one and try again.');
    const stream = new EventStream(this.services, response, facts, scope, topics);
    countAsKnown(request.socket);
    this.#track(stream);
    try {
      this.rpc.attach(stream, scope);
      stream.subscribe();
    } catch (error) {
      this.services.log.error('event stream attach failed', { error: errorText(error) });
      stream.close();
    }
  }

  closeWhere(test: (stream: Pick<EventStream, 'facts' | 'scope'>) => boolean): void {
    for (const stream of this.#streams) if (test(stream)) stream.close();
  }

  closeAll(): void {
    this.#removals.stop();
    this.closeWhere(() => true);
  }

  #track(stream: EventStream): void {
    this.#streams.add(stream);
    if (stream.scope.kind === 'external') this.#removals.start();
    this.#pings ??= setInterval(() => {
      for (const open of this.#streams) open.ping();
    }, pingMs).unref();
    stream.onClose(() => {
      this.#streams.delete(stream);
      if (this.#streams.size > 0) return;
      clearInterval(this.#pings);
      this.#pings = undefined;
    });
  }
}

/** One open answer of `/events` as a connection of the hub. The only reply it gets is that of its subscription. */
class EventStream extends BaseConnection {
  constructor(
    private readonly services: Services,
    private readonly response: ServerResponse,
    readonly facts: RequestFacts,
    readonly scope: CallerScope,
    private readonly topics: string[],
  ) {
    super();
    response.once('close', () => this.ended());
    response.writeHead(200, {
      ...securityHeaders,
      'Content-Type': 'text/event-stream; charset=utf-8',
      'Cache-Control': 'no-store',
      'X-Accel-Buffering': 'no',
    });
    this.#write(': ostrel events\n\n');
  }

  subscribe(): void {
    this.deliver({ id: 1, method: 'events.subscribe', params: { topics: this.topics } });
  }

  ping(): void {
    this.#write(': ping\n\n');
  }

  send(frame: RpcFrame): void {
    if ('event' in frame) this.#write(eventBytes(withLineFacts(this.services, this.scope, frame)));
    else if ('result' in frame) this.#write(eventBytes({ event: 'ready', data: { topics: this.topics } }));
    else {
      this.#write(eventBytes({ event: 'error', data: frame.error }));
      this.close();
    }
  }

  close(): void {
    if (this.closed) return;
    this.ended();
    // The stream's place is free from now on, so a reader that never takes the rest must not keep it in memory.
    const cutOff = setTimeout(() => this.response.destroy(), drainMs).unref();
    this.response.once('close', () => clearTimeout(cutOff)).end();
  }

  #write(chunk: string | Buffer): void {
    if (this.closed) return;
    const buffered = this.response.writableLength;
    if (buffered <= maxUnsentBytes) {
      this.response.write(chunk);
      return;
    }
    this.services.log.warn('dropping slow event stream', { buffered });
    this.close();
  }
}

function readTopics(url: URL): string[] {
  const named = (url.searchParams.get('topics') ?? '').split(',').map((topic) => topic.trim());
  const topics = [...new Set(named.filter(Boolean))];
  if (topics.length > 0 && topics.length <= maxTopics && topics.every(isTopic)) return topics;
  throw new HttpError(400, 'bad_request', 'Name 1 to 64 topics: /events?topics=chats,chat:<id>.');
}
