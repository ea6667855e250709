import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { ModelPolicy } from '../../../../common/models/model-policy.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { pinnedRouting } from '../../../../common/models/routing-choice.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import type { KvStore } from '../../../storage/kv-store.ts';
import { asksForEffort } from '../model-stance.ts';
import { type RouteRequest, splitNeeds } from '../route-request.ts';
import { storedPolicy } from './validate-policy.ts';

export const defaultPolicyPlace = ['routing', 'default_policy'] as const;

/** A model that somebody named for the router. `self`: the agent pinned it itself. */
export interface Pin {
  modelId: string;
  source: 'agent' | 'settings' | 'decision' | 'helper';
  self?: boolean;
}

export const pinSourceWords: Record<Pin['source'], string> = {
  agent: 'my start model',
  settings: 'the Work model in Settings',
  decision: 'the Decisions model in Settings',
  helper: 'helper default',
};

/** An agent's policy over the company's. */
export interface EffectivePolicy extends Pick<ModelPolicy, 'floorTier' | 'ceilingTier' | 'costMode'> {
  pin?: Pin;
  agentEffort?: Effort;
  defaultEffort?: Effort;
  prefer: string[];
  avoid: string[];
}

/** The company's pin is no part of it: that is the Work model in the settings. */
function defaultPolicy(kv: KvStore): ModelPolicy {
  const { pin: _, ...policy } = storedPolicy(kv.get(...defaultPolicyPlace));
  return policy;
}

export function ownPolicy(agent: Pick<Agent, 'modelPolicy'>): ModelPolicy {
  return storedPolicy(agent.modelPolicy);
}

export function isInBand(
  { floorTier, ceilingTier = 'frontier', avoid }: Pick<EffectivePolicy, 'floorTier' | 'ceilingTier' | 'avoid'>,
  { id, tier }: CatalogModel,
): boolean {
  const index = tierIndex(tier);
  return index >= tierIndex(floorTier) && index <= tierIndex(ceilingTier) && !avoid.includes(id);
}

export function effectivePolicy(kv: KvStore, agent: Pick<Agent, 'modelPolicy'>): EffectivePolicy {
  const own = ownPolicy(agent);
  const company = defaultPolicy(kv);
  const floorTier = own.floorTier ?? company.floorTier;
  const ceilingTier = own.ceilingTier ?? company.ceilingTier;
  // Where the two policies leave no tier between them, the agent's own band holds.
  const band = ceilingTier && tierIndex(floorTier) > tierIndex(ceilingTier) ? own : { floorTier, ceilingTier };
  const joined = (list: 'prefer' | 'avoid') => [...new Set([...(own[list] ?? []), ...(company[list] ?? [])])];
  return {
    pin: own.pin ? { modelId: own.pin, source: 'agent', self: own.pinBy?.self } : undefined,
    agentEffort: own.effort,
    defaultEffort: company.effort,
    floorTier: band.floorTier,
    ceilingTier: band.ceilingTier,
    costMode: own.costMode ?? company.costMode,
    prefer: joined('prefer'),
    avoid: joined('avoid'),
  };
}

/** A part of split work runs on what the part needs, not on what its agent starts on. */
export function splitPolicy(policy: EffectivePolicy, { split, previous }: RouteRequest): EffectivePolicy {
  if (!split) return policy;
  return {
    ...policy,
    pin: undefined,
    agentEffort: asksForEffort(previous) ? undefined : policy.agentEffort,
    costMode: split.needs ? splitNeeds[split.needs].costMode : policy.costMode,
  };
}

/** A choice that names a plan is no model: it only favours that plan. */
export function settingsModel(routing: Settings['routing'], isHelper: boolean): Pin | undefined {
  const modelId = pinnedRouting(routing, isHelper ? 'decision' : 'work');
  return modelId && !isCliProvider(modelId) ? { modelId, source: isHelper ? 'decision' : 'settings' } : undefined;
}
