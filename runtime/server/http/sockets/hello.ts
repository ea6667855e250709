import { attempt } from '../../../../common/attempt.ts';
import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import type { CallerScope } from '../../../../common/rpc.ts';
import { isLiveAgentId } from '../../../org/member-ids.ts';
import { runOfProof } from '../../../security/agent-proof.ts';
import type { Services } from '../../../services.ts';
import type { TokenChecks, TokenOrigin } from '../token-checks.ts';

interface Refusal {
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

/** Judges the first frame of a socket; a binary or over-long one comes as nothing. */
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

  const scope = tokens.bearerScope(token, origin);
  if (scope === 'revoked') return { code: 4403, reason: 'revoked' };
  if (!scope) {
    const pairedElsewhere = client === 'pwa' && !tokens.isOwnerToken(token);
    return pairedElsewhere ? { code: 4404, reason: 'unknown here' } : { code: 4401, reason: 'unauthorized' };
  }
  // Whoever gets the owner to open a link with such a token would otherwise sign them out of their own page.
  if (scope.kind === 'external' && client === 'pwa') return { code: 4401, reason: 'unauthorized' };
  if (agent === undefined) return { scope, client };

  if (scope.kind !== 'owner' || scope.person) return { code: 4400, reason: 'agent only with the owner token' };
  const runId = runOfProof(agent, proof);
  if (!runId) return { code: 4403, reason: 'agent without its proof' };
  if (!attempt(() => isLiveAgentId(services, agent))) return { code: 4403, reason: 'agent gone' };
  return { scope: { kind: 'owner', agentId: agent, runId }, client };
}
