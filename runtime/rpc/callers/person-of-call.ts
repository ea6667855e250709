import { humanId } from '../../../common/ids.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { leaderOfWork } from '../../visibility/partner.ts';

/**
 * As whom a call writes, answers and is told: whoever sits at this PC, or the owner, whose phones call here too. An agent's `ot`
 * acts for the one who wants its work.
 */
export function personOfCall({ scope, services }: Pick<RpcContext, 'scope' | 'services'>): string {
  if (scope.kind !== 'owner') return humanId;
  if (!scope.agentId) return services.pcs.person();
  const run = scope.runId === undefined ? undefined : services.runs.get(scope.runId);
  return run ? leaderOfWork(services, run) : humanId;
}
