import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { errorText } from '../../../../common/errors.ts';
import { HttpError, requireMethod, sendHttpError, sendJson } from '../../../net/incoming/answers.ts';
import { networkName } from '../../../net/incoming/network-name.ts';
import { handlePairPost, type PairingEndpoint } from '../../../net/incoming/pair-post.ts';
import { RateLimiter } from '../../../net/incoming/rate-limiter.ts';
import { logPath, type RequestFacts } from '../../../net/incoming/request-facts.ts';
import { SandboxServer } from '../../../rpc/blocks/sandbox-server.ts';
import type { Services } from '../../../services.ts';
import type { RpcHub } from '../../rpc/rpc-hub.ts';
import type { Admission } from '../admission.ts';
import type { StaticUi } from '../static/static-ui.ts';
import type { TokenChecks } from '../token-checks.ts';
import { type BearerGate, bearerGate } from './bearer-gate.ts';
import type { EventStreams } from './event-streams.ts';
import { handleMcpPost } from './mcp-post.ts';
import { handleRpcPost } from './rpc-post.ts';
import { serveStoredFile } from './stored-file.ts';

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
