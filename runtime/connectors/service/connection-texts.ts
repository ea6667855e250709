import { OstrelError } from '../../../common/errors.ts';
import { loopbackHosts } from '../../../common/models/providers.ts';
import { cleanLine, cutText } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { McpProtocolError, McpTransportError } from '../mcp/mcp-errors.ts';

/** A failure's own words, for the person. */
export function cleanMessage(error: unknown): string {
  return error instanceof Error ? cutText(cleanLine(error.message), 200) : '';
}

export function mailLoginText(reason = '', tries = 1): string {
  const why = withoutEnd(reason, /[.\s]/) || 'The mailbox refused the login';
  const counted = tries > 1 ? ` (tried ${tries} times)` : '';
  return `${why}${counted}. Check the address and the password, which is usually an app password.`;
}

export function connectFailureText(connector: Connector, error: unknown): string {
  const { name } = connector;
  const silent = silentHost(connector, error);
  if (silent) return `${name} is not running – nothing answers at ${silent}. Start it, then reconnect.`;
  if (error instanceof McpTransportError) return cleanMessage(error) || `Could not reach ${name}.`;
  if (error instanceof McpProtocolError) return `${name} answered with an error (code ${error.code}).`;
  if (error instanceof OstrelError) return cleanMessage(error);
  return `Could not connect to ${name}.`;
}

/** The host and port of a server on this PC that simply was not started. */
export function silentHost(connector: Connector, error: unknown): string | undefined {
  if (connector.transport !== 'http' || !(error instanceof McpTransportError) || !error.refused) return undefined;
  const url = tryParseUrl(connector.url);
  return url && loopbackHosts.includes(url.hostname) ? url.host : undefined;
}
