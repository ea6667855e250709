import type { JsonObject } from '../../../common/json.ts';

/** An open connection to an app. A mailbox answers like an MCP server, so its callers need not know. */
export interface AppConnection {
  readonly info: McpServerInfo;
  /** The app ended it; the next call needs another one. */
  readonly isGone?: boolean;
  listTools(signal?: AbortSignal): Promise<McpTool[]>;
  callTool(name: string, args: JsonObject, options?: ToolCallOptions): Promise<McpToolResult>;
  /** Gives the function that ends the subscription. */
  onToolsChanged(listener: () => void): () => void;
  /** Never fails. */
  close(): Promise<void>;
}

export interface ToolCallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

export interface McpServerInfo {
  /** Empty before the connection is open. */
  protocolVersion: string;
  name?: string;
  version?: string;
  instructions?: string;
}

export interface McpTool {
  name: string;
  inputSchema: JsonObject;
  title?: string;
  description?: string;
  annotations?: McpToolAnnotations;
}

export interface McpToolAnnotations {
  title?: string;
  readOnlyHint?: boolean;
  destructiveHint?: boolean;
  idempotentHint?: boolean;
  openWorldHint?: boolean;
}

export interface McpToolResult {
  content: McpContent[];
  structuredContent?: unknown;
  isError?: boolean;
}

/** `data` and `blob` are Base64. */
export type McpContent =
  | { type: 'text'; text: string }
  | { type: 'image' | 'audio'; data: string; mimeType: string }
  | { type: 'resource_link'; uri: string; name?: string; title?: string; mimeType?: string; description?: string }
  | { type: 'resource'; resource: { uri: string; mimeType?: string; text?: string; blob?: string } };
