import type { ConnectorTransport } from '../../../common/connectors/transports.ts';
import type { ProjectionRules } from './projection-rules.ts';
import type { ToolPrices } from './tool-prices.ts';

interface ConnectorFacts {
  /** Names its tools: `app.<id>.*`. It follows from the names in the connector files and their order. */
  id: string;
  /** As the person wrote it. */
  name: string;
  transport: ConnectorTransport;
  enabled: boolean;
  /** Another one after any edit of the entry. */
  fingerprint: string;
  /** With rules, also with invalid ones, agents never see the app's answers whole. */
  resultProjection?: ProjectionRules | 'invalid';
  toolPrices?: ToolPrices | 'unreadable';
}

/** A remote MCP server. Secrets stand in its headers as handles. */
export interface HttpConnector extends ConnectorFacts {
  transport: 'http';
  url: string;
  headers?: Record<string, string>;
}

/** A program on this PC that speaks MCP over its standard streams. */
export interface StdioConnector extends ConnectorFacts {
  transport: 'stdio';
  command: string;
  args: string[];
  cwd?: string;
  env?: Record<string, string>;
}

export interface MailConnector extends ConnectorFacts {
  transport: 'mail';
  mail: MailboxSettings;
  /** Which mailbox this is, set when it connects; another one once its address or servers change. */
  mailGeneration?: string;
}

/** There is no unencrypted mode: "starttls" begins in plain TCP and is upgraded before anything else is said. */
export interface MailServer {
  host: string;
  port: number;
  tls: 'implicit' | 'starttls';
}

/**
 * An entry of `mail.json`, which agents may write, too; the skill connect-apps tells them what each field does. So a field
 * that holds agents back belongs into `brakesOf` (`app-consent.ts`), or they lift it by themselves.
 */
export interface MailboxSettings {
  address: string;
  /** Most often a handle. */
  password: string;
  user?: string;
  /** Found by the address when absent. */
  imap?: MailServer;
  smtp?: MailServer;
  contactStopFile?: string;
  /** The id or name of the agent whose job incoming mail is; the owner's assistant when absent, nobody when false. */
  agent?: string | false;
}

/** `read-connectors.ts` makes each from its file's entries. */
interface Connectors {
  http: HttpConnector;
  stdio: StdioConnector;
  mail: MailConnector;
}

export type Connector = Connectors[ConnectorTransport];
