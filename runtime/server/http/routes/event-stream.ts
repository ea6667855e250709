import type { ServerResponse } from 'node:http';
import type { CallerScope, RpcFrame } from '../../../../common/rpc.ts';
import { securityHeaders } from '../../../net/incoming/answers.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { Services } from '../../../services.ts';
import { BaseConnection } from '../../rpc/rpc-connection.ts';
import { encodeOnce } from '../encode-once.ts';
import { maxUnsentBytes } from '../limits.ts';
import { withLineFacts } from '../line-facts.ts';

const drainMs = 5000;
const eventBytes = encodeOnce(({ event, data }) => `event: ${event}\ndata: ${JSON.stringify(data ?? null)}\n\n`);

/** One open answer of `/events` as a connection of the hub. The only reply it gets is that of its subscription. */
export class EventStream extends BaseConnection {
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
