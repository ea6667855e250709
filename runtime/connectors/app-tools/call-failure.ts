import { errorText, OstrelError } from '../../../common/errors.ts';
import { paidFallbackAllowed } from '../../../common/models/accounts/paid-use.ts';
import { paidStepRefusalText } from '../../../common/models/accounts/paid-use-texts.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { Services } from '../../services.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { signsIn } from '../connector-facts.ts';
import { McpAuthRequired, McpProtocolError, McpTransportError, OAuthUnsupported } from '../mcp/mcp-errors.ts';
import type { AppTool } from './app-tool.ts';

interface FailedCall extends Pick<AppTool, 'app' | 'connector'> {
  /** The call may have done something, unless its failure says otherwise. */
  mayHaveActed: boolean;
  wasStopped: boolean;
}

export function signInText({ app, connector }: Pick<AppTool, 'app' | 'connector'>): string {
  if (!signsIn(connector))
    return `${app} needs a key that it takes: it goes into its entry in <data>/connectors (skill connect-apps).`;
  return `${app} needs a sign-in or a key: put the key into its entry in <data>/connectors (skill connect-apps), or start the sign-in with apps.reconnect {"id":"<id>"} and ask the person to finish it in the browser.`;
}

export function appCallFailure(
  error: unknown,
  { app, connector, mayHaveActed, wasStopped }: FailedCall,
): ToolCallResult {
  if (error instanceof McpAuthRequired || error instanceof ReconnectNeeded || error instanceof OAuthUnsupported) {
    return failed(signInText({ app, connector }));
  }
  if (error instanceof McpProtocolError) {
    const words = plainSnippet(error.message, 200);
    return failed(`${app} refused the call${words && ` (untrusted app text: "${words}")`}.`);
  }
  if (error instanceof McpTransportError && !error.sent) {
    return failed(`${app} could not be reached, so nothing was sent. ${plainSnippet(error.message, 160)}`.trim());
  }
  // The runtime's own refusals come before anything is sent. The reason of a stop may look like one.
  if (error instanceof OstrelError && !wasStopped) return failed(error.message);
  if (mayHaveActed) {
    const text = 'The app did not answer – it may or may not have done this; check before trying again.';
    return { ...errorResult(text), effect: { status: 'unknown' } };
  }
  return failed(`${app} did not answer. ${reasonOf(error, wasStopped)}`.trim());
}

export function failed(text: string): ToolCallResult {
  return { ...errorResult(text), effect: { status: 'failed' } };
}

function reasonOf(error: unknown, wasStopped: boolean): string {
  const name = error instanceof Error ? error.name : '';
  if (wasStopped || name === 'AbortError' || name === 'TimeoutError') return 'The call was stopped.';
  return error instanceof McpTransportError ? plainSnippet(errorText(error), 160) : 'The call failed.';
}

/** Nothing when the tool may cost what it costs. */
export function priceRefusal(
  { app, title, price, priceText }: AppTool,
  { settings }: Pick<Services, 'settings'>,
): string | undefined {
  if (price === 'unreadable') {
    return `${app}'s ${title} has a price in <data>/connectors/mcp.json that cannot be read, so it does not run; connectors/status.json says what to fix.`;
  }
  if (price === undefined || paidFallbackAllowed(settings)) return undefined;
  return paidStepRefusalText(`${app}'s ${title} costs ${priceText}`);
}
