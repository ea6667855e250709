import type { SentConnector } from '../../common/methods/apps.ts';
import type { ConnectedApp, ConnectorTarget } from '../../common/records/connected-app.ts';

export type ConnectorChange =
  | { kind: 'add'; entries: SentConnector[] }
  | (ConnectorTarget & { kind: 'remove'; allowMailRemoval?: boolean })
  | (ConnectorTarget & { kind: 'setEnabled'; enabled: boolean })
  | (ConnectorTarget & { kind: 'setToken'; secretId: string });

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
