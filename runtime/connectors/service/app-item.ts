import { eachField } from '../../../common/columns.ts';
import type { AppWaits, ConnectedApp, ConnectorStatus } from '../../../common/records/connected-app.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { factsOf } from '../connector-facts.ts';
import type { McpTool } from '../mcp/app-connection.ts';
import type { McpAuthRequired } from '../mcp/mcp-errors.ts';
import type { StartedSignIn } from '../sign-in/app-sign-in.ts';

/** A connector as it runs. An edited entry gets a new item. */
export interface AppItem {
  readonly connector: Connector;
  status: ConnectorStatus;
  error?: string;
  /** Since the start. Until then "ok" is only what it was last time. */
  hasAnswered?: boolean;
  /** It is not allowed yet to do what its entry says. */
  waits?: AppWaits;
  /** As the app listed them last. */
  tools: McpTool[];
  /** The agents' tools made of them. */
  registered: string[];
  /** Counts the attempts and endings, so that a late result of an older attempt changes nothing. */
  attempt: number;
  signIn?: StartedSignIn;
  /** The access token was renewed since the last success. */
  renewed?: boolean;
  /** A tool wants more access than was granted. The next sign-in asks the person for it. */
  wanted?: McpAuthRequired;
}

const maxTitles = 40;
const maxTitleChars = 80;

/** What is told of a mailbox beside. */
export type ToldOfMailbox = Pick<ConnectedApp, 'full' | 'newMailWakes'>;

export function connectedApp({ connector, status, error, waits, tools, registered, signIn }: AppItem): ConnectedApp {
  const { id, name, transport } = connector;
  return eachField<Omit<ConnectedApp, keyof ToldOfMailbox>>({
    id,
    name,
    transport,
    address: factsOf(connector).address(connector),
    status,
    tools: registered.length,
    toolNames: tools.slice(0, maxTitles).map(toolTitle),
    error: status === 'error' || status === 'signin' ? error : undefined,
    waits: status === 'signin' ? waits : undefined,
    signInUrl: status === 'waiting' ? signIn?.authUrl : undefined,
  });
}

function toolTitle({ title, annotations, name }: McpTool): string {
  return plainSnippet(title || annotations?.title || name, maxTitleChars) || firstChars(name, maxTitleChars);
}
