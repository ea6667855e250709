import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { errorText } from '../../../../common/errors.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { HttpError, securityHeaders, sendHttpError, sendJson } from '../../../net/incoming/answers.ts';
import { bearerToken } from '../../../net/incoming/bearer-token.ts';
import { countAsKnown } from '../../../net/incoming/bounded-server.ts';
import { readJsonBody } from '../../../net/incoming/read-json-body.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { Services } from '../../../services.ts';
import type { McpAnswer } from '../../../tools/mcp/mcp-server.ts';

const maxBody = 4 * mebibyte;
const credentialHeaders = ['authorization', 'cookie', 'proxy-authorization'];
const serversOwnHeader = /^(content-length|transfer-encoding|connection)$|^access-control-/i;

/** `POST /mcp`: the tool calls of engine processes on this computer. Its errors are JSON-RPC 2.0. */
export async function handleMcpPost(
  request: IncomingMessage,
  response: ServerResponse,
  { loopback }: RequestFacts,
  { mcp, log }: Pick<Services, 'mcp' | 'log'>,
  pathToken: string | undefined,
): Promise<void> {
  response.setHeader('Connection', 'close');
  if (!loopback) return sendJson(response, 403, failure(-32001, 'MCP is only available on this computer.'));
  if (request.method !== 'POST') return sendAnswer(response, { status: 405, headers: { Allow: 'POST' } });
  try {
    const token = pathToken ?? bearerToken(request.headers.authorization);
    if (mcp.isOpen(token)) countAsKnown(request.socket);
    const body = await readJsonBody(request, maxBody);
    sendAnswer(response, await mcp.handle(token, body, withoutCredentials(request.headers)));
  } catch (error) {
    if (error instanceof HttpError) {
      const body = error.status === 413 ? failure(-32600, 'Request too large.') : failure(-32700, 'Parse error.');
      return sendHttpError(response, error, body);
    }
    log.error('mcp request failed', { error: errorText(error) });
    sendJson(response, 500, failure(-32603, 'Internal error.'));
  }
}

function sendAnswer(response: ServerResponse, { status: asked, headers = {}, body }: McpAnswer): void {
  const status = Number.isInteger(asked) && asked >= 200 && asked <= 599 ? asked : 500;
  for (const [name, value] of Object.entries(headers)) {
    if (!serversOwnHeader.test(name) && typeof value === 'string' && !/[\r\n]/.test(value)) {
      response.setHeader(name, value);
    }
  }
  if (body === undefined) response.writeHead(status, { ...securityHeaders, 'Content-Length': 0 }).end();
  else sendJson(response, status, body);
}

function withoutCredentials(headers: IncomingHttpHeaders): Record<string, string> {
  const kept = Object.entries(headers).filter(([name]) => !credentialHeaders.includes(name));
  return Object.fromEntries(kept.map(([name, value]) => [name, [value].flat().join(', ')]));
}

function failure(code: number, message: string) {
  return { jsonrpc: '2.0', id: null, error: { code, message } };
}
