import { newToken } from '../../../machine/companies/new-token.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import type { ToolCaller } from '../tool-context.ts';
import { classifyJsonRpc, rpcFailure } from './json-rpc.ts';
import { McpSession } from './mcp-session.ts';

export interface McpAnswer {
  status: number;
  headers?: Record<string, unknown>;
  body?: unknown;
}

interface McpLease {
  url: string;
  token: string;
  /** Ends the calls that still run; the token is worthless from then on. */
  release(): void;
}

const maxBatch = 50;

/** Offers the agents' tools to engine processes: plain JSON answers over HTTP, one token for each run. */
export class McpServer {
  /** By the hash of their token, so that the time a look-up takes tells nothing of a token. */
  readonly #sessions = new Map<string, McpSession>();

  constructor(
    private readonly services: Services,
    private readonly options: { baseUrl(): string; version: string },
  ) {}

  /** `hubTools` are the tools it lists. Whatever is called runs as `caller`, through the registry's pipeline. */
  lease(caller: ToolCaller, hubTools: readonly string[]): McpLease {
    const token = newToken('runtime');
    const url = `${this.options.baseUrl()}/mcp/${token}`;
    const session = new McpSession(this.services, { caller, hubTools, version: this.options.version });
    this.#sessions.set(sha256Hex(token), session);
    const release = () => {
      this.#sessions.delete(sha256Hex(token));
      session.end();
    };
    return { url, token, release };
  }

  async handle(token: string | undefined, body: unknown, _headers: Record<string, string>): Promise<McpAnswer> {
    const session = this.#sessionOf(token);
    if (!session) return { status: 401, body: rpcFailure(null, -32001, 'This token belongs to no running turn.') };
    const messages = (Array.isArray(body) ? body : [body]).slice(0, maxBatch + 1).map(classifyJsonRpc);
    if (messages.length === 0 || messages.length > maxBatch || messages.some(({ kind }) => kind === 'invalid')) {
      return { status: 400, body: rpcFailure(null, -32600, 'Invalid request.') };
    }
    const answers = (await Promise.all(messages.map((message) => session.answer(message)))).filter(Boolean);
    if (answers.length === 0) return { status: 202 };
    return { status: 200, body: Array.isArray(body) ? answers : answers[0] };
  }

  /** A turn that runs has the token. */
  isOpen(token: string | undefined): boolean {
    return this.#sessionOf(token) !== undefined;
  }

  cutWaits(runId: string): number {
    return this.services.tools.cutWaits(runId);
  }

  close(): void {
    for (const session of this.#sessions.values()) session.end();
    this.#sessions.clear();
  }

  #sessionOf(token: string | undefined): McpSession | undefined {
    return token ? this.#sessions.get(sha256Hex(token)) : undefined;
  }
}
