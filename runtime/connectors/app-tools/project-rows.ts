import { isPlainObject, type JsonObject, ownValue, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { ProjectionRule } from '../../storage/connectors/projection-rules.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';

const maxRows = 10_000;
const maxTextChars = 16_384;
const maxJson = 2 * mebibyte;

/** The rows of an answer, cut down to the fields of the rule. Nothing when the answer is not exactly of that shape. */
export function projectRows(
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
