import type { IncomingMessage, ServerResponse } from 'node:http';
import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Log } from '../../../machine/log/log.ts';
import { networkOf } from './addresses.ts';
import { HttpError, requireMethod, sendJson } from './answers.ts';
import type { RateLimiter } from './rate-limiter.ts';
import { readJsonBody } from './read-json-body.ts';
import type { RequestFacts } from './request-facts.ts';

/** Where another device asks to be paired. */
export interface PairingEndpoint {
  wellKnown(): JsonObject;
  handle(body: unknown, from: { address: string }): Promise<{ status: number; body: unknown }>;
}

const maxBody = 64 * 1024;

export async function handlePairPost(
  request: IncomingMessage,
  response: ServerResponse,
  { remote }: RequestFacts,
  { pairing, limiter, log }: { pairing: PairingEndpoint; limiter: RateLimiter; log: Log },
): Promise<void> {
  requireMethod(request.method, ['POST']);
  if (!limiter.take(networkOf(remote) || 'unknown')) {
    throw new HttpError(429, 'rate_limited', 'Too many pairing attempts. Try again in a minute.', {
      'Retry-After': 60,
    });
  }
  const body = await readJsonBody(request, maxBody);
  try {
    const answer = await pairing.handle(body, { address: remote });
    sendJson(response, answer.status, answer.body);
  } catch (error) {
    log.error('pairing request failed', { error: errorText(error) });
    throw new HttpError(500, 'internal', 'Pairing failed.');
  }
}
