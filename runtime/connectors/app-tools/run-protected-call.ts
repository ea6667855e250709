import type { JsonObject } from '../../../common/json.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { jsonResult, type ToolCallResult } from '../../tools/tool-result.ts';
import type { AppTool } from './app-tool.ts';
import { ConnectorChanged } from './app-tool-host.ts';
import { failed } from './call-failure.ts';
import { priceRefusal } from './price-refusal.ts';
import { projectRows } from './project-rows.ts';
import { answerMask, secretsForCall, sendCall } from './send-call.ts';

/** Keeps the projected rows and gives their number and reference. Nothing else of the app reaches the agent. */
export async function runProtectedCall(tool: AppTool, args: JsonObject, context: ToolRun): Promise<ToolCallResult> {
  const { connector, host } = tool;
  const { resultProjection: rules } = connector;
  const rule = typeof rules === 'object' ? rules.get(tool.tool.name) : undefined;
  const mayGoOn = () => host.state(connector.id)?.connector === connector && !context.signal.aborted;
  const status = host.state(connector.id)?.status ?? 'off';
  if (!rule || !mayGoOn() || ['off', 'signin', 'waiting'].includes(status)) return projectionRefusal('blocked');

  let sent = false;
  try {
    const secrets = await secretsForCall(tool, args, context);
    if (!mayGoOn()) return projectionRefusal('blocked');
    const refusal = priceRefusal(tool, context.services);
    if (refusal) return failed(refusal);
    sent = true;
    const answer = await sendCall(tool, args, secrets, context);
    const rows = mayGoOn() && projectRows(answer, rule, answerMask(tool, secrets, context));
    if (rows) return jsonResult({ status: 'ok', count: rows.length, reference: host.storeProjection(rows) });
  } catch (error) {
    if (error instanceof ConnectorChanged) return projectionRefusal('blocked');
  }
  return projectionRefusal('error', sent ? tool : undefined);
}

/** `sentTo` is the tool whose call had gone out. */
export function projectionRefusal(status: 'blocked' | 'error', sentTo?: AppTool): ToolCallResult {
  return { ...jsonResult({ status }), isError: true, effect: { status: sentTo?.mayAct ? 'unknown' : 'failed' } };
}
