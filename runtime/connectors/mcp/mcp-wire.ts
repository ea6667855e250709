import type { JsonObject } from '../../../common/json.ts';
import type { JsonRpcId } from '../../tools/mcp/json-rpc.ts';
import type { McpProtocolError } from './mcp-errors.ts';

/** What carries the messages of one MCP connection: HTTP, or the standard streams of a program on this PC. */
export interface McpWire {
  /**
   * Waits for the response with the request's id. An abort fails it with the signal's reason. `toolCall` decides
   * whether a failure may have had an effect.
   */
  send(message: McpRequest, signal: AbortSignal, toolCall: boolean): Promise<McpResponse>;
  /** For notifications and answers to the app's requests. */
  deliver(message: JsonObject): Promise<void>;
  negotiated(version: string): void;
  /** Forgets the session before a new `initialize`. */
  reset(): void;
  /** Why the app may be silent. */
  hint(): string | undefined;
  /** It ended by itself, and nothing can be sent any more. */
  readonly isGone?: boolean;
  /** Never fails. */
  close(): Promise<void>;
}

/** Gets every message of the app that is no awaited response. */
export type IncomingHandler = (message: unknown) => void;

export interface McpRequest extends JsonObject {
  jsonrpc: '2.0';
  id: number;
  method: string;
  params: JsonObject;
}

export interface McpResponse {
  id: JsonRpcId;
  result?: unknown;
  error?: McpProtocolError;
}
