import type { JsonObject } from '../../common/json.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { RpcContext } from '../server/rpc/rpc-context.ts';
import type { AgentNeed } from './agent-need.ts';

/** Resolves when an agent or a script may make this call. */
export async function agentCallCheck(
  _method: string,
  need: AgentNeed,
  params: JsonObject,
  { scope }: RpcContext,
): Promise<void> {
  const agentId = scope.kind === 'owner' ? scope.agentId : undefined;
  if ((typeof need === 'function' ? need(params, agentId) : need) !== 'open') refuseNotBuilt('agentCallCheck');
}
