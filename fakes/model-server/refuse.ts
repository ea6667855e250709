import { type ServerResponse, STATUS_CODES } from 'node:http';
import type { JsonObject } from '../../common/json.ts';
import type { Overflow, Refusal } from './steps.ts';
import type { Wire } from './wires/wire.ts';

export function sendJson(response: ServerResponse, status: number, body: unknown, headers = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}

export function refuse(response: ServerResponse, wire: Wire, refusal: Refusal): void {
  if (response.headersSent) response.destroy();
  else if ('redirect' in refusal) response.writeHead(307, { location: refusal.redirect }).end();
  else if ('overflow' in refusal) {
    sendJson(response, 400, localOverflowBody(refusal.overflow) ?? wire.overflowBody(refusal.overflow));
  } else {
    const { status, message = STATUS_CODES[status] ?? 'Failed', code, body, headers } = refusal;
    sendJson(response, status, body ?? wire.errorBody(status, message, code), headers);
  }
}

function localOverflowBody({ held, needed, as }: Overflow): JsonObject | undefined {
  switch (as) {
    case 'llamacpp': {
      const message = 'the request exceeds the available context size, try increasing it';
      return { error: { code: 400, type: 'exceed_context_size_error', message, n_ctx: held, n_prompt_tokens: needed } };
    }
    case 'lmstudio':
      return {
        error: `The number of tokens to keep from the initial prompt is greater than the context length (n_keep: ${needed} >= n_ctx: ${held}).`,
      };
    case 'vllm': {
      const message = `This model's maximum context length is ${held} tokens. However, you requested ${needed} tokens.`;
      return { error: { code: 400, type: 'BadRequestError', message } };
    }
    default:
      return undefined;
  }
}
