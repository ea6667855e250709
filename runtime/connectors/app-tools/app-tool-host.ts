import type { JsonObject } from '../../../common/json.ts';
import type { ConnectorStatus } from '../../../common/records/connected-app.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';

interface AppState {
  connector: Connector;
  status: ConnectorStatus;
  error?: string;
}

/** What the tools of connected apps need of the service behind them. */
export interface AppToolHost {
  /** Nothing once the connector is gone. */
  state(id: string): AppState | undefined;
  /** Whether answers may be kept and shown as projected rows alone. */
  projectionEnabled(): boolean;
  /** Gives the reference under which the rows are kept. */
  storeProjection(rows: JsonObject[]): string;
  /** `offered` is the connector as it was when the tool was offered. */
  call(offered: Connector, tool: string, args: JsonObject, signal: AbortSignal): Promise<McpToolResult>;
}

/** The entry was edited since the tool was offered: its price and permissions may be others now. */
export class ConnectorChanged extends Error {
  override readonly name = 'ConnectorChanged';

  constructor() {
    super('Connector configuration changed; call the tool again to review its current price and permissions.');
  }
}
