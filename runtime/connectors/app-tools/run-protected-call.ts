import { isPlainObject, type JsonObject, ownValue, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { ProjectionRule } from '../../storage/connectors/projection-rules.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { jsonResult, type ToolCallResult } from '../../tools/tool-result.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';
import type { AppTool } from './app-tool.ts';
import { ConnectorChanged } from './app-tool.ts';
import { failed, priceRefusal } from './call-failure.ts';
import { answerMask, secretsForCall, sendCall } from './send-call.ts';

const maxRows = 10_000;
const maxTextChars = 16_384;
const maxJson = 2 * mebibyte;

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

/** The rows of an answer, cut down to the fields of the rule. Nothing when the answer is not exactly of that shape. */
function projectRows(
  result: McpToolResult,
  { rowsField, fields }: ProjectionRule,
  mask: (text: string) => string,
): JsonObject[] | undefined {
  const data = result.isError ? undefined : dataOf(result);
  const list = isPlainObject(data) ? ownValue(data, rowsField) : undefined;
  if (!Array.isArray(list) || list.length > maxRows) return undefined;
  const rows: JsonObject[] = [];
  let bytes = 2;
  for (const entry of list) {
    const row = isPlainObject(entry) ? projectRow(entry, fields, mask) : undefined;
    if (!row) return undefined;
    bytes += Buffer.byteLength(JSON.stringify(row)) + (rows.length > 0 ? 1 : 0);
    if (bytes > maxJson) return undefined;
    rows.push(row);
  }
  return rows;
}

function dataOf({ structuredContent, content }: McpToolResult): unknown {
  if (structuredContent !== undefined) return structuredContent;
  const [only, ...others] = content;
  return only?.type === 'text' && others.length === 0 && only.text.length <= maxJson
    ? tryParseJson(only.text)
    : undefined;
}

function projectRow(
  entry: JsonObject,
  fields: readonly string[],
  mask: (text: string) => string,
): JsonObject | undefined {
  const row: JsonObject = {};
  for (const field of fields) {
    const value = ownValue(entry, field);
    if (value === undefined) continue;
    if (typeof value === 'string') {
      const masked = value.length <= maxTextChars ? mask(value) : value;
      if (masked.length > maxTextChars) return undefined;
      row[field] = masked;
    } else if (value === null || typeof value === 'boolean' || typeof value === 'number') {
      row[field] = mask(String(value)) === String(value) ? value : null;
    } else {
      return undefined;
    }
  }
  return Object.keys(row).length > 0 ? row : undefined;
}
