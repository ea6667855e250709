import type { IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { errorData } from '../../../../common/error-data.ts';
import { errorText } from '../../../../common/errors.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { maxRequestBytes, type RpcRequest } from '../../../../common/rpc.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import type { Log } from '../../../../machine/log/log.ts';
import { HttpError, requireMethod, securityHeaders, sendHttpError, sendJson } from '../../../net/incoming/answers.ts';
import { bearerToken } from '../../../net/incoming/bearer-token.ts';
import { countAsKnown } from '../../../net/incoming/bounded-server.ts';
import { networkName } from '../../../net/incoming/network-name.ts';
import { handlePairPost, type PairingEndpoint } from '../../../net/incoming/pair-post.ts';
import { RateLimiter } from '../../../net/incoming/rate-limiter.ts';
import { readJsonBody } from '../../../net/incoming/read-json-body.ts';
import { logPath, type RequestFacts } from '../../../net/incoming/request-facts.ts';
import { SandboxServer } from '../../../rpc/blocks/sandbox-server.ts';
import type { Services } from '../../../services.ts';
import type { McpAnswer } from '../../../tools/mcp/mcp-server.ts';
import { rpcCallOnce } from '../../rpc/rpc-call-once.ts';
import type { RpcHub } from '../../rpc/rpc-hub.ts';
import type { Admission } from '../admission.ts';
import type { StaticUi } from '../static/static-ui.ts';
import type { TokenChecks } from '../token-checks.ts';
import { type BearerGate, bearerGate, bearerWindowMs, requireBearer } from './bearer-gate.ts';
import type { EventStreams } from './event-streams.ts';
import { serveStoredFile } from './stored-file.ts';

const maxMcpBody = 4 * mebibyte;
const credentialHeaders = ['authorization', 'cookie', 'proxy-authorization'];
const serversOwnHeader = /^(content-length|transfer-encoding|connection)$|^access-control-/i;

interface RouterParts {
  services: Services;
  rpc: RpcHub;
  ui: StaticUi;
  pairing: PairingEndpoint;
  admission: Admission;
  tokens: TokenChecks;
  streams: EventStreams;
}

const reading = ['GET', 'HEAD'];

/** For a page that came from the very address that answers, though it asks by the PC's name. */
function readableHere({ headers }: IncomingMessage, { local, localPort }: RequestFacts): OutgoingHttpHeaders {
  const own = `http://${local}:${localPort}`;
  return headers.origin === own ? { 'Access-Control-Allow-Origin': own } : {};
}

/** Every request that is no WebSocket upgrade. */
export class Router {
  readonly #admit: BearerGate;
  readonly #pairingLimiter: RateLimiter;
  readonly #sandbox: SandboxServer;

  constructor(private readonly parts: RouterParts) {
    const { services, tokens, ui } = parts;
    this.#admit = bearerGate(tokens, services.clock);
    this.#pairingLimiter = new RateLimiter(30, 60_000, services.clock);
    this.#sandbox = new SandboxServer(services, ui);
  }

  async route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.#serve(request, response, this.parts.admission.admitRequest(request));
    } catch (error) {
      const refusal = this.#refusalFor(request, error);
      if (response.headersSent) response.destroy();
      else sendHttpError(response, refusal);
    }
  }

  #serve(request: IncomingMessage, response: ServerResponse, facts: RequestFacts): Promise<void> | void {
    const { services, rpc, ui, pairing, streams, tokens } = this.parts;
    const { log } = services;
    switch (facts.path) {
      case '/rpc':
        return handleRpcPost(request, response, facts, { rpc, admit: this.#admit, tokens, log });
      case '/events':
        return streams.serve(request, response, facts, this.#admit);
      case '/.well-known/ostrel':
        requireMethod(request.method, reading);
        return sendJson(response, 200, { ...pairing.wellKnown(), host: networkName() }, readableHere(request, facts));
      case '/peer/pair':
        return handlePairPost(request, response, facts, { pairing, limiter: this.#pairingLimiter, log });
      case '/sandbox/app':
        requireMethod(request.method, reading);
        return this.#sandbox.serve(response, facts.url, request.method === 'HEAD');
      case '/ws':
      case '/peer':
        throw new HttpError(426, 'bad_request', 'WebSocket upgrade required.', { Upgrade: 'websocket' });
    }
    const mcp = /^\/mcp(?:\/([\w-]{16,256}))?\/?$/.exec(facts.path);
    if (mcp) return handleMcpPost(request, response, facts, services, mcp[1]);
    const sha256 = /^\/files\/([\da-fA-F]{64})$/.exec(facts.path)?.[1];
    if (sha256) return serveStoredFile(request, response, facts, this.parts, sha256.toLowerCase());
    return ui.serve(request, response, facts.path);
  }

  #refusalFor(request: IncomingMessage, error: unknown): HttpError {
    if (error instanceof HttpError) return error;
    this.parts.services.log.error('http request failed', { path: logPath(request), error: errorText(error) });
    return new HttpError(500, 'internal', 'Something went wrong. It was logged.');
  }
}

/** `POST /mcp`: the tool calls of engine processes on this computer. Its errors are JSON-RPC 2.0. */
async function handleMcpPost(
  request: IncomingMessage,
  response: ServerResponse,
  { loopback }: RequestFacts,
  { mcp, log }: Pick<Services, 'mcp' | 'log'>,
  pathToken: string | undefined,
): Promise<void> {
  response.setHeader('Connection', 'close');
  if (!loopback) return sendJson(response, 403, mcpFailure(-32001, 'MCP is only available on this computer.'));
  if (request.method !== 'POST') return sendMcpAnswer(response, { status: 405, headers: { Allow: 'POST' } });
  try {
    const token = pathToken ?? bearerToken(request.headers.authorization);
    if (mcp.isOpen(token)) countAsKnown(request.socket);
    const body = await readJsonBody(request, maxMcpBody);
    sendMcpAnswer(response, await mcp.handle(token, body, withoutCredentials(request.headers)));
  } catch (error) {
    if (error instanceof HttpError) {
      const body = error.status === 413 ? mcpFailure(-32600, 'Request too large.') : mcpFailure(-32700, 'Parse error.');
      return sendHttpError(response, error, body);
    }
    log.error('mcp request failed', { error: errorText(error) });
    sendJson(response, 500, mcpFailure(-32603, 'Internal error.'));
  }
}

function sendMcpAnswer(response: ServerResponse, { status: asked, headers = {}, body }: McpAnswer): void {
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

function mcpFailure(code: number, message: string) {
  return { jsonrpc: '2.0', id: null, error: { code, message } };
}

/** One call per request. A call that reached the hub answers 200, also when its reply is an error. */
async function handleRpcPost(
  request: IncomingMessage,
  response: ServerResponse,
  facts: RequestFacts,
  { rpc, admit, tokens, log }: { rpc: RpcHub; admit: BearerGate; tokens: TokenChecks; log: Log },
): Promise<void> {
  let id = 0;
  try {
    requireMethod(request.method, ['POST'], 'Use POST.');
    admit(request, facts);
    const call = readRpcRequest(await readJsonBody(request, maxRequestBytes));
    id = call.id;
    // A caller can hold the body back for minutes: what counts is the access it has by then.
    const scope = requireBearer(tokens, request, facts);
    const reply = await rpcCallOnce(rpc, scope, call, response);
    if (!response.destroyed) sendJson(response, 200, reply);
  } catch (error) {
    if (error instanceof HttpError) {
      const { status, code, message } = error;
      const retryAfterMs = status === 429 ? bearerWindowMs : undefined;
      sendHttpError(response, error, { id, error: { code, message, retryAfterMs } });
    } else {
      log.error('rpc over http failed', { error: errorText(error) });
      sendJson(response, 500, { id, error: errorData(error) });
    }
  }
}

function readRpcRequest(body: unknown): RpcRequest {
  if (!isPlainObject(body) || typeof body.method !== 'string') {
    throw new HttpError(400, 'bad_request', 'Send one RPC request: {"id": 1, "method": "…", "params": {…}}.');
  }
  return { id: Number.isFinite(body.id) ? Number(body.id) : 0, method: body.method, params: body.params };
}
