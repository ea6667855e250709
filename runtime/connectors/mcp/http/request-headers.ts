import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import { McpAuthRequired, McpTransportError } from '../mcp-errors.ts';
import type { McpHttpTarget } from './http-transport.ts';

type Headers = Record<string, string>;

/** What the app gave to `initialize`. */
export interface HttpSession {
  id?: string;
  version?: string;
}

const protocolNames = new Set([
  'accept',
  'content-type',
  'content-length',
  'host',
  'mcp-session-id',
  'mcp-protocol-version',
  'mcp-method',
  'mcp-name',
]);
const headerName = /^[\w!#$%&'*+.^`|~-]+$/;
/** What Node sends; it refuses a request with any other value. */
const headerValue = /^[\t\x20-\x7e\x80-\xff]*$/;
const plainValue = /^[!-~]([ -~]*[!-~])?$/;

/** The app's own headers. Names in lower case, so that a later one replaces an earlier one. */
export async function targetHeaders(target: McpHttpTarget): Promise<Headers> {
  const headers: Headers = { 'user-agent': 'Tamsel' };
  for (const [name, value] of Object.entries((await ask(target)) ?? {})) {
    const key = name.toLowerCase();
    const isUsable = headerName.test(name) && typeof value === 'string' && headerValue.test(value);
    if (isUsable && !protocolNames.has(key)) headers[key] = value;
  }
  return headers;
}

async function ask(target: McpHttpTarget): Promise<Headers | undefined> {
  try {
    return await target.headers?.();
  } catch (error) {
    if (error instanceof ReconnectNeeded || error instanceof McpAuthRequired || error instanceof McpTransportError) {
      throw error;
    }
    const message = error instanceof OstrelError ? error.message : 'The request to the app could not be prepared.';
    throw new McpTransportError(message, { cause: error });
  }
}

/** The version that a message of the stateless protocol carries itself. */
export function statelessVersion({ params }: JsonObject): string | undefined {
  const version = asObject(asObject(params)._meta)['io.modelcontextprotocol/protocolVersion'];
  return typeof version === 'string' ? version : undefined;
}

export function messageHeaders(message: JsonObject, session: HttpSession): Headers {
  const version = statelessVersion(message);
  if (version === undefined) return sessionHeaders(session);
  const method = asText(message.method);
  const name = message.id === undefined ? '' : subjectOf(method, asObject(message.params));
  return {
    'mcp-protocol-version': version,
    ...(method && { 'mcp-method': asHeaderValue(method) }),
    ...(name && { 'mcp-name': asHeaderValue(name) }),
  };
}

export function sessionHeaders({ id, version }: HttpSession): Headers {
  return { ...(version && { 'mcp-protocol-version': version }), ...(id && { 'mcp-session-id': id }) };
}

function subjectOf(method: string, { name, uri }: JsonObject): string {
  if (method === 'tools/call' || method === 'prompts/get') return asText(name);
  return method === 'resources/read' ? asText(uri) : '';
}

function asHeaderValue(text: string): string {
  return plainValue.test(text) ? text : `=?base64?${Buffer.from(text).toString('base64')}?=`;
}
