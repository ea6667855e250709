import type { MailboxSettings } from '../../../common/connectors/mailbox-settings.ts';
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

/** `read-connectors.ts` makes each from its file's entries. */
interface Connectors {
  http: HttpConnector;
  stdio: StdioConnector;
  mail: MailConnector;
}

export type Connector = Connectors[ConnectorTransport];

/** What only connectors of this kind have. */
export type OwnFields<Kind extends Connector> = Omit<Kind, keyof ConnectorFacts>;
