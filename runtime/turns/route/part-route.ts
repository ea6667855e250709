import { dropUndefined } from '../../../common/columns.ts';
import { normalizeEffort } from '../../../common/models/effort-levels.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { splitThread } from '../../../common/threads.ts';
import type { ModelStance, RouteRequest, SplitNeed } from '../../models/routing/route-request.ts';
import { splitNeeds } from '../../models/routing/route-request.ts';
import type { Services } from '../../services.ts';
import { isMarked } from '../../splits/group-marks.ts';
import { homeOfGroup, pickOfGroup } from '../../splits/picked-model.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { sessionBoundary } from '../sessions/session-boundary.ts';

/** What the router is asked for a part: what its origin wants for it, seen from the model that the origin is on. */
export function partRoute(services: Services, agent: Agent, facts: SplitFacts, text: string): RouteRequest {
  const { splitId, groupId, model, context, parentConversationId, parentTaskId, parentRunId } = facts;
  const { at, on } = sessionBoundary(services, agent.id, splitThread(splitId));
  const needs = needOf(model);
  const tier = model === 'strong' ? model : needs && splitNeeds[needs].floorTier;
  const group = { id: groupId, parentRunId };
  return {
    agent,
    conversationId: parentConversationId,
    taskId: parentTaskId,
    mode: services.modes.get(agent.mode),
    text,
    previous: partStance(services, agent.id, facts, on),
    boundary: at,
    // Its words are those of the turn that split it off.
    picked: pickOfGroup(services, group),
    apart: homeOfGroup(services, group) !== undefined,
    free: isMarked(services.kv, 'free', groupId),
    needs: tier && { tier },
    split: dropUndefined({ splitId, fresh: (!model && context === 'brief' && !on) || undefined, needs }),
  };
}

/** `on`: the model that the part's own session is on, from an earlier attempt. */
function partStance(services: Services, agentId: string, facts: SplitFacts, on?: string): ModelStance | undefined {
  const { model, parentRunId, parentThread } = facts;
  const origin = services.runs.get(parentRunId);
  const originModel = origin?.model ?? new EngineSessionStore(services.db).newest(agentId, parentThread)?.model;
  const needs = needOf(model);
  const asked = normalizeEffort(facts.effort) ?? (needs && splitNeeds[needs].effort);
  const effort = asked ?? normalizeEffort(origin?.effort) ?? 'medium';
  const stance = { modelId: on ?? '', effort, ...(asked && { explicit: true, asked: 'effort' as const }) };
  if (!model) return { ...stance, modelId: on ?? originModel ?? '' };
  if (model === 'strong' || needs) return stance;
  const wish: Partial<ModelStance> =
    model === 'cheap' ? { modelId: originModel, need: { kind: 'cheaper', from: originModel } } : { modelId: model };
  // Changed between two attempts, the model holds from the next.
  return dropUndefined({
    ...stance,
    ...wish,
    explicit: true,
    asked: asked ? undefined : ('model' as const),
    from: on ?? originModel,
    now: true,
  });
}

function needOf(model: string | undefined): SplitNeed | undefined {
  return model !== undefined && Object.hasOwn(splitNeeds, model) ? (model as SplitNeed) : undefined;
}
