import type { ModelFetch } from '../../../models/http/stream-fetch.ts';
import { refuseNotBuilt } from '../../../not-built.ts';
import type { IncomingHandler, McpResponse, McpWire } from '../mcp-wire.ts';

export interface McpHttpTarget {
  url: string;
  /** The origin of a plain address on the home network that the person typed in for this app. */
  home?: string;
  /** Asked anew for every request. */
  headers?(): Promise<Record<string, string>>;
}

interface HttpTransportOptions {
  incoming: IncomingHandler;
  fetch?: ModelFetch;
}

/** An app that is reached over HTTP. */
export class McpHttpTransport implements McpWire {
  /** Throws when the target's address is not allowed. */
  constructor(
    readonly target: McpHttpTarget,
    readonly options: HttpTransportOptions,
  ) {}

  send(): Promise<McpResponse> {
    refuseNotBuilt('McpHttpTransport');
  }

  deliver(): Promise<void> {
    refuseNotBuilt('McpHttpTransport');
  }

  negotiated(): void {}

  reset(): void {}

  hint(): undefined {}

  async close(): Promise<void> {}
}
