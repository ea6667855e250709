import { refuseNotBuilt } from '../../../not-built.ts';
import type { Environment } from '../../../outside/addresses.ts';
import type { ProcessSupervisor } from '../../../storage/processes/process-supervisor.ts';
import type { IncomingHandler, McpResponse, McpWire } from '../mcp-wire.ts';

export interface McpStdioTarget {
  command: string;
  args: readonly string[];
  cwd?: string;
  /** The entry's own variables alone; what a program inherits is added here. */
  env?: Record<string, string>;
}

interface StdioTransportOptions {
  incoming: IncomingHandler;
  supervisor: ProcessSupervisor;
  /** The runtime's own, of which a program inherits a few variables. */
  env: Environment;
}

/** An app that is a program on this PC. */
export class McpStdioTransport implements McpWire {
  private constructor() {}

  static start(_target: McpStdioTarget, _options: StdioTransportOptions): Promise<McpStdioTransport> {
    refuseNotBuilt('McpStdioTransport');
  }

  send(): Promise<McpResponse> {
    refuseNotBuilt('McpStdioTransport');
  }

  deliver(): Promise<void> {
    refuseNotBuilt('McpStdioTransport');
  }

  negotiated(): void {}

  reset(): void {}

  hint(): string | undefined {
    return undefined;
  }

  async close(): Promise<void> {}
}
