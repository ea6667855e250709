import type { IncomingMessage, ServerResponse } from 'node:http';
import { errorData } from '../../../../common/error-data.ts';
import { errorText } from '../../../../common/errors.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { RpcRequest } from '../../../../common/rpc.ts';
import { maxRequestBytes } from '../../../../common/rpc.ts';
import type { Log } from '../../../../machine/log/log.ts';
import { HttpError, requireMethod, sendHttpError, sendJson } from '../../../net/incoming/answers.ts';
import { readJsonBody } from '../../../net/incoming/read-json-body.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import { rpcCallOnce } from '../../rpc/rpc-call-once.ts';
import type { RpcHub } from '../../rpc/rpc-hub.ts';
import type { TokenChecks } from '../token-checks.ts';
import { type BearerGate, bearerWindowMs, requireBearer } from './bearer-gate.ts';

/** One call per request. A call that reached the hub answers 200, also when its reply is an error. */
export async function handleRpcPost(
  request: IncomingMessage,
  response: ServerResponse,
  facts: RequestFacts,
  { rpc, admit, tokens, log }: { rpc: RpcHub; admit: BearerGate; tokens: TokenChecks; log: Log },
): Promise<void> {
  let id = 0;
  try {
    requireMethod(request.method, ['POST'], 'Use POST.');
    admit(request, facts);
    const call = readRequest(await readJsonBody(request, maxRequestBytes));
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

function readRequest(body: unknown): RpcRequest {
  if (!isPlainObject(body) || typeof body.method !== 'string') {
    throw new HttpError(400, 'bad_request', 'Send one RPC request: {"id": 1, "method": "…", "params": {…}}.');
  }
  return { id: Number.isFinite(body.id) ? Number(body.id) : 0, method: body.method, params: body.params };
}
