import { attempt } from '../../../../common/attempt.ts';
import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import type { CallerScope } from '../../../../common/rpc.ts';
import { runOfProof } from '../../../security/agent-proof.ts';
import type { Services } from '../../../services.ts';
import type { AccessProof } from '../../../storage/devices/token-rows.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import type { TokenChecks, TokenOrigin } from '../token-checks.ts';

export interface Refusal {
  code: number;
  reason: string;
}

export interface Welcome {
  scope: CallerScope;
  /** What the client calls itself: "pwa" is the web app, "external" an outside agent. */
  client: unknown;
}

const maxToken = 512;
const noHello = { code: 4400, reason: 'expected hello' };

/** Judges the first frame of a program's socket; a binary or over-long one comes as nothing. */
export function checkHello(
  text: string | undefined,
  origin: TokenOrigin,
  { services, tokens }: { services: Services; tokens: TokenChecks },
): Welcome | Refusal {
  const hello = tryParseJson(text ?? '');
  if (!isPlainObject(hello)) return noHello;
  const { token, protocol = 1, client, agent, proof } = hello;
  if (typeof token !== 'string' || token === '' || token.length > maxToken) return noHello;
  if (protocol !== 1) return { code: 4400, reason: 'unsupported protocol' };
  if (agent !== undefined && (typeof agent !== 'string' || !/^[\w.:-]{1,128}$/.test(agent))) return noHello;

  const scope = scopeOfToken(token, client === 'pwa', origin, tokens);
  if ('code' in scope) return scope;
  if (agent === undefined) return { scope, client };

  if (scope.kind !== 'owner' || scope.person) return { code: 4400, reason: 'agent only with the owner token' };
  const runId = runOfProof(agent, proof);
  if (!runId) return { code: 4403, reason: 'agent without its proof' };
  if (!attempt(() => isLiveAgentId(services, agent))) return { code: 4403, reason: 'agent gone' };
  return { scope: { kind: 'owner', agentId: agent, runId }, client };
}

/** The caller behind what was shown, or why there is none. */
export function scopeOfToken(
  shown: AccessProof,
  isPage: boolean,
  origin: TokenOrigin,
  tokens: TokenChecks,
): CallerScope | Refusal {
  const scope = tokens.bearerScope(shown, origin);
  if (scope === 'revoked') return { code: 4403, reason: 'revoked' };
  if (!scope && isPage && !tokens.isOwnerToken(shown)) return { code: 4404, reason: 'unknown here' };
  // Whoever gets the owner to open a link with an outside agent's token would otherwise sign them out of their own page.
  return !scope || (scope.kind === 'external' && isPage) ? { code: 4401, reason: 'unauthorized' } : scope;
}
