import { dropUndefined } from '../../../../common/columns.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { clearNextModel, setNextRoute, setNextTaskRoute } from '../../next-model.ts';
import { ownPolicy } from '../../routing/policy/effective-policy.ts';
import type { Wish } from './read-wish.ts';
import type { WeighedWish } from './weigh-wish.ts';

export function storeWish(wish: Wish, { chosen, effort, currentId }: WeighedWish, context: ToolContext): void {
  const { services, agent, split } = context;
  const { kv, clock } = services;
  const { task, temperature, reason, need, auto } = wish;
  const at = clock.now();
  if (task) {
    const given = reason ? `given by me: ${reason}` : 'given by me';
    setNextTaskRoute(kv, agent.id, task.id, { effort, temperature, reason: given, at });
  }
  // A part of split work has no next turn, and does not speak for the whole agent.
  if (split) return;
  const model = chosen && { modelId: chosen.id, need, from: need && currentId, now: wish.now || undefined };
  setNextRoute(kv, agent.id, { ...model, ...(!task && { effort, temperature }), reason, at });
  if (auto) clearNextModel(kv, agent.id);
  if (auto || chosen) {
    guarded(services.log, 'my start model not written', () => writeStartModel(services, agent.id, chosen?.id), {
      agentId: agent.id,
    });
  }
}

/** Without a model it takes the start model away, but only one that the agent had set itself. */
function writeStartModel({ agents, clock }: Services, agentId: string, modelId: string | undefined): void {
  const agent = agents.require(agentId);
  if (!modelId && !ownPolicy(agent).pinBy?.self) return;
  const pinBy = modelId && { name: agent.name, at: clock.now(), self: true };
  agents.update(agentId, { modelPolicy: dropUndefined({ ...agent.modelPolicy, pin: modelId, pinBy }) });
}
