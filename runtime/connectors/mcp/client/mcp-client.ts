import type { JsonObject } from '../../../../common/json.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import { refuseNotBuilt } from '../../../not-built.ts';
import type { AppConnection, McpServerInfo, McpTool, McpToolResult, ToolCallOptions } from '../app-connection.ts';
import type { IncomingHandler, McpWire } from '../mcp-wire.ts';

interface McpClientOptions {
  clientInfo: { name: string; version: string };
  /** The time limit of a request that has none of its own. */
  timeoutMs?: number;
  /** Its abort closes the client. */
  lifetime?: AbortSignal;
  timers?: Timers;
}

/** One connection to an app: make it, `attach` a wire that was given its `incoming`, then `open` it. */
export class McpClient implements AppConnection {
  info: McpServerInfo = { protocolVersion: '' };
  readonly incoming: IncomingHandler = () => refuseNotBuilt('McpClient');

  constructor(readonly options: McpClientOptions) {}

  attach(_wire: McpWire): void {
    refuseNotBuilt('McpClient');
  }

  /** When it fails, whoever made the client closes it. */
  open(): Promise<void> {
    refuseNotBuilt('McpClient');
  }

  listTools(_signal?: AbortSignal): Promise<McpTool[]> {
    refuseNotBuilt('McpClient');
  }

  callTool(_name: string, _args: JsonObject, _options?: ToolCallOptions): Promise<McpToolResult> {
    refuseNotBuilt('McpClient');
  }

  onToolsChanged(_listener: () => void): () => void {
    refuseNotBuilt('McpClient');
  }

  async close(): Promise<void> {}
}
