import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { isTrustedScope } from '../../../common/rpc.ts';
import { setModelPolicy } from '../../models/routing/policy/set-model-policy.ts';
import { personName } from '../../org/member-names.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

export const setPolicy: Handler<'models.setPolicy'> = (
  { agentId, conversationId, policy, now },
  { services, scope },
) => {
  const isStartModel = agentId !== undefined && conversationId === undefined;
  if (now && !isStartModel) rejectParam('now', "only with an agent's start model");
  if (!agentId && !conversationId && (policy.costMode || policy.pin) && !isTrustedScope(scope)) {
    throw new OstrelError(
      'forbidden',
      'The model choice for all agents can only be changed on the PC (Settings › Models).',
      {
        details: { key: policy.costMode ? 'costMode' : 'pin' },
      },
    );
  }
  const pinBy =
    isStartModel && policy.pin && policy.pin !== 'auto' ? pinnedBy(services, agentId, policy.pin) : undefined;
  setModelPolicy(services, { agentId, conversationId }, { ...policy, pinBy }, { now });
  return { ok: true };
};

/** A pin that stays as it is keeps its author. */
function pinnedBy(services: Services, agentId: string, pin: string): unknown {
  const stored = services.org.get(agentId)?.modelPolicy;
  return stored?.pin === pin ? stored.pinBy : { name: personName(services), at: services.clock.now() };
}
