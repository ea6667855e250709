import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { InMemoryEventStore } from '@modelcontextprotocol/sdk/examples/shared/inMemoryEventStore.js';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

interface Heard {
  /** Of the HTTP request. */
  verb?: string;
  headers: IncomingMessage['headers'];
  /** The JSON-RPC message. */
  message?: { method?: string; id?: number; params?: Record<string, unknown> };
}

/** A remote app on loopback: the protocol maker's own server, whose sessions, tokens and answers a test can take away. */
export class FakeMcpApp {
  readonly heard: Heard[] = [];
  /** Requests without one of them get a 401. */
  tokens?: ReadonlySet<string>;
  /** With the 401. */
  challenge = 'Bearer';
  /** Answers in place of the server when it returns true. */
  intercept?: (heard: Heard, response: ServerResponse) => boolean | undefined;

  #sessions = new Map<string, StreamableHTTPServerTransport>();
  readonly #server = createServer((request, response) => void this.#answer(request, response));

  async listen(): Promise<string> {
    return `${await listenOnLoopback(this.#server)}/mcp`;
  }

  /** As after a restart: clients keep ids that nobody knows. */
  loseSessions(): void {
    this.#sessions = new Map();
  }

  methods(): (string | undefined)[] {
    return this.heard.map(({ verb, message }) => message?.method ?? verb);
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const message = chunks.length > 0 ? JSON.parse(Buffer.concat(chunks).toString()) : undefined;
    const heard = { verb: request.method, headers: request.headers, message };
    this.heard.push(heard);
    if (this.intercept?.(heard, response)) return;
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    if (this.tokens?.has(token) === false) {
      response.writeHead(401, { 'www-authenticate': this.challenge }).end();
      return;
    }
    const id = String(request.headers['mcp-session-id']);
    const session = message?.method === 'initialize' ? await this.#open() : this.#sessions.get(id);
    if (session) await session.handleRequest(request, response, message);
    else response.writeHead(404).end();
  }

  async #open(): Promise<StreamableHTTPServerTransport> {
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: () => crypto.randomUUID(),
      onsessioninitialized: (id) => void this.#sessions.set(id, transport),
      eventStore: new InMemoryEventStore(),
      retryInterval: 10,
    });
    await this.#newServer().connect(transport);
    return transport;
  }

  #newServer(): Server {
    const server = new Server({ name: 'Fake app', version: '1.0' }, { capabilities: { tools: { listChanged: true } } });
    const tools = ['echo', 'hang', 'reconnect'].map((name) => ({ name, inputSchema: { type: 'object' as const } }));
    server.setRequestHandler(ListToolsRequestSchema, () => ({ tools }));
    server.setRequestHandler(
      CallToolRequestSchema,
      async ({ params }, { closeSSEStream, signal, sendNotification }) => {
        if (params.name === 'reconnect') closeSSEStream?.();
        if (params.name === 'hang') {
          await new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()));
        }
        if (params.name === 'echo') await sendNotification({ method: 'notifications/tools/list_changed' });
        return { content: [{ type: 'text', text: JSON.stringify(params.arguments) }] };
      },
    );
    return server;
  }
}
