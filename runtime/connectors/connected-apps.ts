import type { SentConnector } from '../../common/methods/apps.ts';
import type { ConnectedApp, ConnectorTarget } from '../../common/records/connected-app.ts';
import type { ConnectorChange } from './files/change-connectors.ts';

/** What the runtime needs of the connected apps so far. They are not built yet. */
export interface ConnectedApps {
  stop(): Promise<void>;
  list(): ConnectedApp[];
  /** The whole entries of the connector files as they stand now; secrets are in them as handles. */
  connectors(): { id: string; headers?: Record<string, string> }[];
  reconnect(id: string, expected?: ConnectorTarget): Promise<ConnectedApp>;
  mutate(change: ConnectorChange, options?: { byPerson?: boolean }): Promise<unknown>;
  validateAdd(entries: SentConnector[]): void;
}
