export interface McpAnswer {
  status: number;
  headers?: Record<string, unknown>;
  body?: unknown;
}

/** Offers the agents' tools to engine processes. The server itself is not built yet. */
export interface McpServer {
  handle(token: string | undefined, body: unknown, headers: Record<string, string>): Promise<McpAnswer>;
}
