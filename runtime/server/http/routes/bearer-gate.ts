import type { IncomingMessage } from 'node:http';
import { attempt } from '../../../../common/attempt.ts';
import type { CallerScope } from '../../../../common/rpc.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { HttpError } from '../../../net/incoming/answers.ts';
import { bearerToken } from '../../../net/incoming/bearer-token.ts';
import { countAsKnown } from '../../../net/incoming/bounded-server.ts';
import { RateLimiter } from '../../../net/incoming/rate-limiter.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { TokenChecks } from '../token-checks.ts';

export const bearerWindowMs = 60_000;
const requestsPerWindow = 600;

/** Gives the caller of a request, or throws its refusal. */
export type BearerGate = (request: IncomingMessage, facts: RequestFacts) => CallerScope;

/**
 * The door that `/rpc` and `/events` share. Each kind of caller at an address has a rate of its own: any web page can
 * send requests from the owner's address, and must not use up the owner's.
 */
export function bearerGate(tokens: TokenChecks, clock: Clock): BearerGate {
  const limiter = new RateLimiter(requestsPerWindow, bearerWindowMs, clock);
  return (request, facts) => {
    const scope = attempt(() => requireBearer(tokens, request, facts));
    if (!limiter.take(`${scope?.kind ?? 'stranger'} ${facts.remote}`)) {
      throw new HttpError(429, 'rate_limited', 'Too many requests. Try again in a minute.', { 'Retry-After': 60 });
    }
    if (scope?.kind === 'owner') countAsKnown(request.socket);
    return scope ?? requireBearer(tokens, request, facts);
  };
}

export function requireBearer(tokens: TokenChecks, request: IncomingMessage, facts: RequestFacts): CallerScope {
  const scope = tokens.bearerScope(bearerToken(request.headers.authorization), facts);
  if (scope === 'revoked') throw new HttpError(403, 'forbidden', 'This token was revoked.');
  return scope ?? refuseWithoutToken();
}

export function refuseWithoutToken(): never {
  throw new HttpError(401, 'forbidden', 'A valid token is required.', { 'WWW-Authenticate': 'Bearer' });
}
