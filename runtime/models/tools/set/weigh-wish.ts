import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { normalizeEffort } from '../../../../common/models/effort-levels.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Route } from '../../../../common/records/route.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { personName } from '../../../visibility/member-names.ts';
import { modelStance } from '../../routing/model-stance.ts';
import { ownBond, staysNearbyOn } from '../../routing/policy/bond.ts';
import { effectivePolicy, isInBand, ownPolicy } from '../../routing/policy/effective-policy.ts';
import { accountAccess } from '../../routing/pool/account-access.ts';
import { needRules, reasonShowsNeed } from '../../routing/pool/needs.ts';
import type { ModelStance } from '../../routing/route-request.ts';
import type { Wish } from './read-wish.ts';

const runsLookedAt = 50;

/** What the router makes of a wish. */
export interface WeighedWish {
  /** The id of the model that the agent is on. */
  currentId?: string;
  /** The model it named, or the one found for its need. */
  chosen?: CatalogModel;
  /** The effort it named, or the raised one where its need leaves it on its model. */
  effort?: Effort;
  route?: Route;
  /** The named model cannot run now, so `route` has another, or none. */
  cannotRun?: boolean;
  /** Why no model at all can run now. */
  noRoute?: string;
}

/** Refuses what cannot be had. It stores nothing. */
export async function weighWish(wish: Wish, context: ToolContext): Promise<WeighedWish> {
  const { services, runId, split } = context;
  const { agents, turns, runs, router, modes, tasks } = services;
  const agent = agents.require(context.agent.id);
  const live = turns.activity().find((activity) => activity.runId === runId);
  const last = modelStance(runs.listTopLevel(agent.id, runsLookedAt), undefined, {
    on: context.modelId ?? live?.model,
  });
  const stance = last && { ...last, effort: normalizeEffort(live?.effort) ?? last.effort };
  const currentId = stance?.modelId;
  const named = wish.model === undefined ? undefined : allowedModel(services, agent, wish.model);
  refuseOverPerson(wish, named, agent, context);
  const task = wish.task ?? (context.taskId ? tasks.repo.get(context.taskId) : undefined);
  const { need, effort, auto } = wish;
  const routing = router.pick({
    // The start model that "auto" is about to take away must not answer for it.
    agent:
      auto && ownPolicy(agent).pinBy?.self
        ? { ...agent, modelPolicy: { ...agent.modelPolicy, pin: undefined } }
        : agent,
    conversationId: wish.task ? wish.task.conversationId : context.conversationId,
    taskId: task?.id,
    mode: modes.get(context.mode),
    text: task && [task.title, task.notes].filter(Boolean).join('\n'),
    previous: modelRequestPrevious(wish, named, stance),
    split: split && { splitId: split.splitId },
    boundary: auto || !!named || !!need,
  });
  if (!need) {
    const found = await routing.then(
      (route) => ({ route }),
      (error) => ({ noRoute: errorText(error) }),
    );
    const cannotRun = named && !('route' in found && found.route.modelId === named.id);
    return { currentId, chosen: named, effort, ...found, cannotRun };
  }

  const route = await routing.catch((error) => throwBadRequest(`No model can run this right now: ${errorText(error)}`));
  if (!reasonShowsNeed(route.reason, need)) {
    const current = (currentId && services.catalog.get(currentId)?.name) || 'my current model';
    throwBadRequest(
      `${capitalized(needRules[need].noFit)} within my model policy right now – I stay on ${current}. Ask for an effort instead, or name a model from models.list.`,
    );
  }
  const raised = route.modelId === currentId ? route.effort : undefined;
  return { currentId, chosen: services.catalog.get(route.modelId), effort: effort ?? raised, route };
}

/** The person's own choice is theirs to change. */
function refuseOverPerson(
  { need, now }: Wish,
  named: CatalogModel | undefined,
  agent: Agent,
  { services, runId, split }: ToolContext,
): void {
  const person = capitalized(personName(services));
  const run = services.runs.get(runId);
  if (run?.route?.bound === 'model' && (named || need) && (now || split)) {
    const name = services.catalog.get(run.model ?? '')?.name ?? 'this model';
    throwBadRequest(
      `${capitalized(person)} picked ${name} for what I work on now, so I stay on it until that is done.`,
    );
  }
  if (named && ownBond(services, agent) && !staysNearbyOn(services, named.id))
    throwBadRequest(
      `${capitalized(person)} keeps my work on models of this PC and its network, and ${named.name} is not one.`,
    );
}

function allowedModel(services: Services, agent: Agent, name: string): CatalogModel {
  const model = services.catalog.index().resolveModel(name, accountAccess(services).byUsableAccount);
  if (typeof model === 'string') throwBadRequest(model);
  const policy = effectivePolicy(services.kv, agent);
  if (policy.avoid.includes(model.id)) throwBadRequest(`${model.name} is excluded by my model policy.`);
  if (isInBand(policy, model)) return model;
  const { floorTier, ceilingTier } = policy;
  const band = [floorTier && `${floorTier} tier and above`, ceilingTier && `${ceilingTier} tier and below`];
  throwBadRequest(
    `${model.name} (${model.tier} tier) is outside my model policy, which runs the ${band.filter(Boolean).join(', ')}.`,
  );
}

/** The stance that the agent's next turn would have, were the wish stored. */
function modelRequestPrevious(
  { need, effort }: Wish,
  named: CatalogModel | undefined,
  stance: ModelStance | undefined,
): ModelStance | undefined {
  const { modelId: from, category } = stance ?? {};
  const kept = { modelId: from ?? '', effort: effort ?? stance?.effort ?? 'medium', category };
  if (!named && !need) return effort ? { ...kept, explicit: true, asked: 'effort' } : stance && kept;
  const asked = {
    ...kept,
    modelId: named?.id ?? kept.modelId,
    explicit: true,
    from,
    need: need && { kind: need, from },
  };
  return effort ? { ...asked, category: undefined } : { ...asked, asked: 'model' };
}
