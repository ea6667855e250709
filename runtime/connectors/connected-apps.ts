export interface ConnectedApp {
  id: string;
  name: string;
  status: 'ok' | 'off' | 'connecting' | 'waiting' | 'signin' | 'error';
  error?: string;
  transport: string;
  /** The host of a remote one. */
  address?: string;
}

/** What the runtime needs of the connected apps so far. They are not built yet. */
export interface ConnectedApps {
  stop(): Promise<void>;
  list(): ConnectedApp[];
  /** The whole entries of the connector files as they stand now; secrets are in them as handles. */
  connectors(): { id: string; headers?: Record<string, string> }[];
  mutate(change: { kind: 'setToken'; id: string; name: string; transport: string; secretId: string }): Promise<unknown>;
}
