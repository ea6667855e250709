import { dropUndefined, eachField } from '../../../../common/columns.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { McpContent, McpServerInfo, McpTool, McpToolAnnotations, McpToolResult } from '../app-connection.ts';
import { McpProtocolError, McpTransportError } from '../mcp-errors.ts';
import { appText, internalErrorCode } from '../mcp-response.ts';

const maxItems = 1000;
const maxUriChars = 4000;
const maxMimeChars = 100;
const maxSchemaChars = 100_000;
const toolName = /^[^\s\u0000-\u001f\u007f]{1,128}$/;
const maxPages = 100;
const maxTools = 500;
const maxChars = 2_000_000;
const maxCursorChars = 4096;

export function readServerInfo(answer: JsonObject, protocolVersion: string): McpServerInfo {
  const { name, version } = asObject(answer.serverInfo);
  return eachField({
    protocolVersion,
    name: cleanLabel(name, 100),
    version: cleanLabel(version, 50),
    instructions: cleanProse(answer.instructions, 4000),
  });
}

/** Reads page by page. An app that offers more than agents can use is cut short. */
export async function listAllTools(requestPage: (params: JsonObject) => Promise<unknown>): Promise<McpTool[]> {
  const tools = new Map<string, McpTool>();
  const cursors = new Set<string>();
  let chars = 0;
  let params: JsonObject = {};
  for (let page = 0; page < maxPages; page++) {
    const answer = await requestPage(params);
    if (!isPlainObject(answer) || !Array.isArray(answer.tools)) {
      throw new McpProtocolError(internalErrorCode, 'The app sent a tool list that could not be read.');
    }
    for (const entry of answer.tools) {
      const tool = readTool(entry);
      if (!tool || tools.has(tool.name)) continue;
      chars += JSON.stringify(tool).length;
      if (chars > maxChars) return [...tools.values()];
      tools.set(tool.name, tool);
      if (tools.size === maxTools) return [...tools.values()];
    }
    const { nextCursor: cursor } = answer;
    if (typeof cursor !== 'string' || !cursor || cursor.length > maxCursorChars || cursors.has(cursor)) break;
    cursors.add(cursor);
    params = { cursor };
  }
  return [...tools.values()];
}

/** Nothing for a tool that agents could not call. */
function readTool(entry: unknown): McpTool | undefined {
  const { name, inputSchema, title, description, annotations } = asObject(entry);
  if (typeof name !== 'string' || !toolName.test(name) || !isPlainObject(inputSchema)) return undefined;
  if (JSON.stringify(inputSchema).length > maxSchemaChars) return undefined;
  return dropUndefined({
    name,
    inputSchema,
    title: cleanLabel(title, 200),
    description: cleanProse(description, 4000),
    annotations: readAnnotations(asObject(annotations)),
  });
}

function readAnnotations(given: Record<string, unknown>): McpToolAnnotations | undefined {
  const hint = (name: string) => (typeof given[name] === 'boolean' ? given[name] : undefined);
  const annotations = dropUndefined({
    title: cleanLabel(given.title, 200),
    readOnlyHint: hint('readOnlyHint'),
    destructiveHint: hint('destructiveHint'),
    idempotentHint: hint('idempotentHint'),
    openWorldHint: hint('openWorldHint'),
  });
  return Object.keys(annotations).length > 0 ? annotations : undefined;
}

export function readToolResult(answer: unknown): McpToolResult {
  const { content = [], structuredContent, isError } = asObject(answer);
  if (!isPlainObject(answer) || !Array.isArray(content)) {
    throw new McpTransportError('The app sent a tool result that could not be read.', { sent: true });
  }
  const left = content.length - maxItems;
  const rest = {
    type: 'text',
    text: `[${left} more parts of this answer were left out: ask the app for less at once]`,
  };
  return eachField({
    content: [...content.slice(0, maxItems), ...(left > 0 ? [rest] : [])].map(readContent),
    structuredContent,
    isError: typeof isError === 'boolean' ? isError : undefined,
  });
}

function readContent(item: unknown): McpContent {
  return readKnownContent(asObject(item)) ?? { type: 'text', text: '[unsupported content]' };
}

function readKnownContent(item: JsonObject): McpContent | undefined {
  const { type, text, data, mimeType, uri } = item;
  switch (type) {
    case 'text':
      return typeof text === 'string' ? { type, text } : undefined;
    case 'image':
    case 'audio':
      if (typeof data !== 'string' || typeof mimeType !== 'string') return undefined;
      return { type, data, mimeType: firstChars(mimeType, maxMimeChars) };
    case 'resource_link':
      if (typeof uri !== 'string' || !uri) return undefined;
      return dropUndefined({
        type,
        uri: firstChars(uri, maxUriChars),
        name: cleanLabel(item.name, 200),
        title: cleanLabel(item.title, 200),
        mimeType: cleanLabel(mimeType, maxMimeChars),
        description: cleanLabel(item.description, 1000),
      });
    case 'resource':
      return readResource(asObject(item.resource));
    default:
      return undefined;
  }
}

function readResource({ uri, mimeType, text, blob }: JsonObject): McpContent | undefined {
  if (typeof uri !== 'string') return undefined;
  const resource = {
    uri: firstChars(uri, maxUriChars),
    mimeType: typeof mimeType === 'string' ? firstChars(mimeType, maxMimeChars) : undefined,
    text: typeof text === 'string' ? text : undefined,
    blob: typeof blob === 'string' ? blob : undefined,
  };
  return { type: 'resource', resource: dropUndefined(resource) };
}

/** One line of an app's words; nothing when none are left. */
function cleanLabel(value: unknown, max: number): string | undefined {
  return cleanWith(value, max, /[\u0000-\u001f\u007f]/g, ' ');
}

/** Keeps tabs and line feeds. */
function cleanProse(value: unknown, max: number): string | undefined {
  return cleanWith(value, max, /[\u0000-\u0008\u000b-\u001f\u007f]/g, '');
}

function cleanWith(value: unknown, max: number, unwanted: RegExp, inPlace: string): string | undefined {
  return typeof value === 'string' ? appText(value.replace(unwanted, inPlace).trim(), max) || undefined : undefined;
}
