import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { toolSpec } from '../offer/tool-spec.ts';
import type { ToolCaller } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import type { ToolCallResult } from '../tool-result.ts';
import { toolNameOf, wireName } from '../wire-names.ts';
import { type JsonRpcId, type JsonRpcMessage, rpcFailure, rpcResult } from './json-rpc.ts';

/** The newest first. */
const protocolVersions = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];

/** What one run's engine may ask over MCP. */
export class McpSession {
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
