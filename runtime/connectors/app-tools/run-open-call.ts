import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { UsedSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { wholeInFile } from '../../tools/pipeline/long-output.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { type ToolCallResult, withLine } from '../../tools/tool-result.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';
import { signInHint } from '../service/connection-texts.ts';
import { appResultToTool } from './app-result.ts';
import type { AppTool } from './app-tool.ts';
import { ConnectorChanged } from './app-tool-host.ts';
import { appCallFailure, failed, signInText } from './call-failure.ts';
import { newFileOf } from './new-file.ts';
import { priceRefusal } from './price-refusal.ts';
import { projectionRefusal } from './run-protected-call.ts';
import { saveAppFiles } from './save-app-files.ts';
import { answerMask, secretsForCall, sendCall } from './send-call.ts';

/** Every outcome is a result; the app's own failures are never thrown. */
export async function runOpenCall(tool: AppTool, args: JsonObject, context: ToolRun): Promise<ToolCallResult> {
  const refusal = appStatusText(tool) ?? priceRefusal(tool, context.services);
  if (refusal) return failed(refusal);
  let secrets: UsedSecrets;
  try {
    secrets = await secretsForCall(tool, args, context);
  } catch (error) {
    return failed(errorText(error));
  }
  if (tool.isProtected()) return projectionRefusal('blocked');
  if (context.signal.aborted) return failed('The call was stopped before anything was sent.');

  const mask = answerMask(tool, secrets, context);
  let answer: McpToolResult;
  try {
    answer = await sendCall(tool, args, secrets, context);
  } catch (error) {
    return tool.isProtected() ? projectionRefusal('error', tool) : masked(callFailure(tool, error, context), mask);
  }
  // The rules may have come into force while the app worked.
  const mayKeep = () => !tool.isProtected();
  if (!mayKeep()) return projectionRefusal('error', tool);
  const target = newFileOf(tool, args, context);
  const isMail = tool.connector.transport === 'mail';
  const kept = await saveAppFiles(answer, { context, app: tool.app, secrets, mayKeep, target, isMail });
  if (!mayKeep()) return projectionRefusal('error', tool);
  const result = appResultToTool(kept, tool.app, mask, (text) => wholeInFile(context, text));
  return secrets.count > 0 ? { ...result, structured: undefined } : result;
}

function callFailure(tool: AppTool, error: unknown, { signal }: ToolContext): ToolCallResult {
  const { app, connector, mayAct, priceText } = tool;
  if (error instanceof ConnectorChanged) return failed(error.message);
  if (error instanceof ReconnectNeeded && connector.transport === 'mail') {
    const reason = plainSnippet(error.message, 200).replace(/[.\s]+$/, '') || 'The mail server refused the login';
    return failed(
      `${app}: ${reason}. Tamsel tries the login again by itself in a few minutes; apps.reconnect {"id":"${connector.id}"} tries now. If it keeps failing, check "user" and "password" in mail.json.`,
    );
  }
  const result = appCallFailure(error, { app, mayHaveActed: mayAct, wasStopped: signal.aborted });
  const charged = result.effect?.status === 'unknown' && priceText;
  return withLine(result, charged ? `It may have been charged (${priceText}); nothing is booked.` : undefined);
}

function masked(result: ToolCallResult, mask: (text: string) => string): ToolCallResult {
  const content = result.content.map((part) => (part.type === 'text' ? { ...part, text: mask(part.text) } : part));
  return { ...result, content };
}

/** Why the app cannot be called now. One in error is called all the same, over a new connection. */
function appStatusText({ app, connector, host }: AppTool): string | undefined {
  const state = host.state(connector.id);
  if (!state) return `${app} is no longer in the connector files.`;
  const { status, error, connector: current } = state;
  switch (status) {
    case 'off':
      return `${app} is turned off ("disabled": true in its file).`;
    case 'waiting':
      return `${app} waits for the person to finish signing in.`;
    case 'signin':
      if (current.transport === 'mail') {
        const reason = plainSnippet(error ?? signInHint(current), 400);
        return `${app}: ${reason} It is "user" and "password" in mail.json; then apps.reconnect {"id":"${current.id}"} logs in again.`;
      }
      return error ? `${signInText(app)} (${plainSnippet(error, 160)})` : signInText(app);
    default:
      return undefined;
  }
}
