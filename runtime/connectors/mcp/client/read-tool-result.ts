import { dropUndefined } from '../../../../common/columns.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { McpContent, McpToolResult } from '../app-connection.ts';
import { McpTransportError } from '../mcp-errors.ts';
import { cleanLabel } from './clean-text.ts';

const maxItems = 1000;
const maxUriChars = 4000;
const maxMimeChars = 100;

export function readToolResult(answer: unknown): McpToolResult {
  const { content = [], structuredContent, isError } = asObject(answer);
  if (!isPlainObject(answer) || !Array.isArray(content)) {
    throw new McpTransportError('The app sent a tool result that could not be read.', { sent: true });
  }
  return dropUndefined({
    content: content.slice(0, maxItems).map(readContent),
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
