import { humanId } from '../../../common/ids.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

/** As whom a call writes, answers and is told: whoever sits at this PC, or the owner, whose phones and agents call here too. */
export function personOfCall({ scope, services }: Pick<RpcContext, 'scope' | 'services'>): string {
  return scope.kind === 'owner' && !scope.agentId ? services.pcs.person() : humanId;
}
