import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { McpTool } from '../app-connection.ts';
import { McpProtocolError } from '../mcp-errors.ts';
import { internalErrorCode } from '../mcp-response.ts';
import { readTool } from './read-tool.ts';

const maxPages = 100;
const maxTools = 500;
const maxChars = 2_000_000;
const maxCursorChars = 4096;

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
