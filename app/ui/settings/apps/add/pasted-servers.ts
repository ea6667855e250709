import { errorText } from '../../../../../common/errors.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../../../common/json.ts';
import type { NewServer } from './add-servers.ts';
import { nameForServer } from './typed-server.ts';

/** The servers of a block as other programs keep it, or why there are none. */
export function readPastedServers(text: string): { servers: NewServer[]; problem?: string } {
  const failed = (problem: string) => ({ servers: [], problem });
  const pasted = text.replace(/^\ufeff/, '').trim();
  if (!pasted) return failed('Paste an mcpServers block from Claude Desktop, Claude Code or Cursor');
  let value: unknown;
  try {
    value = parseBlock(pasted);
  } catch (error) {
    return failed(`Not valid JSON: ${errorText(error)}`);
  }
  if (!isPlainObject(value)) return failed('This is JSON, but not an object of servers');
  const named = Object.entries(serversIn(value));
  const bad = named.find(([, entry]) => !isPlainObject(entry) || !targetOf(entry));
  if (bad) return failed(`"${bad[0]}" needs a "command" or a "url"`);
  if (named.length === 0) return failed('No server in it');
  return { servers: named.map(([name, entry]) => ({ name, entry: tidyEntry(entry as JsonObject) })) };
}

/** One named server is often copied out of its block, with the comma behind it. */
function parseBlock(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    if (text.startsWith('{')) throw error;
    return JSON.parse(`{${text.replace(/,$/, '')}}`);
  }
}

function serversIn(value: JsonObject): JsonObject {
  const { mcpServers, servers, args } = value;
  if (isPlainObject(mcpServers)) return mcpServers;
  if (isPlainObject(servers)) return servers;
  const target = targetOf(value);
  if (!target) return value;
  const words = Array.isArray(args) ? args.filter((arg) => typeof arg === 'string') : [];
  return { [nameForServer(target, words)]: value };
}

/** The address or the program. */
export function targetOf({ url, serverUrl, command }: JsonObject): string {
  return trimmed(url) || trimmed(serverUrl) || trimmed(command);
}

function tidyEntry({ type, serverUrl, url, ...entry }: JsonObject): JsonObject {
  const address = trimmed(url) ? url : serverUrl;
  return address === undefined ? entry : { url: address, ...entry };
}
