import type { NewServerEntry } from '../connectors/server-entry.ts';
import { type ConnectorFileKind, type ConnectorTransport, transports } from '../connectors/transports.ts';
import { cleanName } from '../text/clean-name.ts';
import { brief } from '../text/cut-text.ts';

/** "waiting": its sign-in page is open. "signin": it refuses access until the person does something. */
export type ConnectorStatus = 'ok' | 'connecting' | 'waiting' | 'signin' | 'error' | 'off';

/** What an app would do that the person has not allowed yet. */
export interface AppWaits {
  /** Names exactly this, for the answer. */
  key: string;
  asks: string;
}

/** A connected app as everyone may see it: no header, password or environment value is in it. */
export interface ConnectedApp {
  id: string;
  /** Its name in the connector files. */
  name: string;
  transport: ConnectorTransport;
  /** The host and port of a remote server, the name of a local program, or the mailbox address. */
  address: string;
  status: ConnectorStatus;
  /** How many tools it gives the agents. */
  tools: number;
  /** The titles of the first of them. */
  toolNames: readonly string[];
  /** Only with "signin" or "error". */
  error?: string;
  /** Of a mailbox that works but has no room for more letters: what the person is to know of it. */
  full?: string;
  /** Only with "signin", and only for the person: it may quote such values. */
  waits?: AppWaits;
  /** Of a mailbox: the id of the agent that new mail wakes, if it wakes one. Its other settings are not told. */
  newMailWakes?: string;
  /** Only with "waiting". */
  signInUrl?: string;
}

/** What cannot be used in a file that names apps. No value of an entry stands in the text. */
export interface ConnectorProblem {
  file: ConnectorFileKind;
  text: string;
}

/** How texts name it. Most mailboxes are called by their address, which tells one from another. */
export function appName({ name, transport }: Pick<ConnectedApp, 'name' | 'transport'>): string {
  return transports[transport].namedByAddress ? brief(name, 60) : cleanName(name);
}

/** One connector as the caller last saw it. */
export interface ConnectorTarget {
  id: string;
  name: string;
  transport: ConnectorTransport;
}

/** A server as `mcp.json` holds it. The service checks what is in `entry`. */
export interface NewConnector {
  name: string;
  entry: NewServerEntry;
}

export const maxAddedConnectors = 40;

export function isConnectorId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z0-9-]{0,23}$/.test(value);
}

export function isConnectorTransport(value: unknown): value is ConnectorTransport {
  return typeof value === 'string' && Object.hasOwn(transports, value);
}
