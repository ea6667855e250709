import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../common/json.ts';
import { newToken } from '../../../machine/companies/new-token.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { toolSpec } from '../offer/tool-spec.ts';
import type { ToolCaller } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import type { ToolCallResult } from '../tool-result.ts';
import { toolNameOf, wireName } from '../wire-names.ts';
import { classifyJsonRpc, type JsonRpcId, type JsonRpcMessage, rpcFailure, rpcResult } from './json-rpc.ts';

/** The newest first. */
const protocolVersions = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];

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

  close(): void {
    for (const session of this.#sessions.values()) session.end();
    this.#sessions.clear();
  }

  #sessionOf(token: string | undefined): McpSession | undefined {
    return token ? this.#sessions.get(sha256Hex(token)) : undefined;
  }
}

/** What one run's engine may ask over MCP. */
class McpSession {
  readonly #calls = new Set<{ id: JsonRpcId; cancel: AbortController }>();

  constructor(
    private readonly services: Services,
    private readonly lease: { caller: ToolCaller; hubTools: readonly string[]; version: string },
  ) {}

  /** Nothing for a message that wants no answer. */
  async answer(message: JsonRpcMessage): Promise<JsonObject | undefined> {
    if (message.kind === 'notification' && message.method === 'notifications/cancelled') {
      this.#cancel('The engine cancelled this call.', (id) => id === message.params?.requestId);
    }
    if (message.kind !== 'request') return undefined;
    const { id, method, params = {}, badParams } = message;
    if (badParams) return rpcFailure(id, -32602, 'Invalid params.');
    switch (method) {
      case 'initialize':
        return rpcResult(id, {
          protocolVersion: protocolVersions.find((known) => known === params.protocolVersion) ?? protocolVersions[0],
          capabilities: { tools: {} },
          serverInfo: { name: 'ostrel', version: this.lease.version },
        });
      case 'ping':
        return rpcResult(id, {});
      case 'tools/list':
        return rpcResult(id, {
          tools: this.lease.hubTools
            .flatMap((name) => this.services.tools.get(name) ?? [])
            .map((tool) => listed(this.services, tool)),
        });
      case 'tools/call':
        if (typeof params.name !== 'string') return rpcFailure(id, -32602, 'Invalid params.');
        return rpcResult(id, mcpResult(await this.#call(id, params.name, params)));
      default:
        return rpcFailure(id, -32601, 'Method not found.');
    }
  }

  end(): void {
    this.#cancel('The run ended.', () => true);
  }

  async #call(id: JsonRpcId, name: string, params: JsonObject): Promise<ToolCallResult> {
    const { tools } = this.services;
    const { caller } = this.lease;
    const call = { id, cancel: new AbortController() };
    const signal = AbortSignal.any([caller.signal, call.cancel.signal]);
    this.#calls.add(call);
    try {
      return await tools.call(toolNameOf(tools, name), params.arguments, { ...caller, signal }, callIdOf(params));
    } finally {
      this.#calls.delete(call);
    }
  }

  #cancel(why: string, which: (id: JsonRpcId) => boolean): void {
    for (const { id, cancel } of this.#calls) if (which(id)) cancel.abort(new OstrelError('cancelled', why));
  }
}

/** A request's own id starts again with every connection, so it cannot tell a repeated call from a new one. */
function callIdOf({ _meta: meta }: JsonObject): string {
  return (isPlainObject(meta) && trimmed(meta['claudecode/toolUseId']).slice(0, 200)) || newId('mcp');
}

function listed(services: Services, tool: ToolDefinition) {
  const { name, ...spec } = toolSpec(services, tool);
  // Claude Code would put a long result, which the pipeline has bounded already, into a file and show only its start.
  const _meta = { 'anthropic/maxResultSizeChars': 200_000 };
  return { name: wireName(name), ...spec, annotations: { readOnlyHint: tool.category === 'read' }, _meta };
}

/** Without `structuredContent`: clients that find it show it in place of the text and its notes. */
function mcpResult({ content, isError = false }: ToolCallResult) {
  const parts = content.map((part) =>
    part.type === 'text' ? part : { type: 'image', data: part.dataBase64, mimeType: part.mime },
  );
  return { content: parts, isError };
}
