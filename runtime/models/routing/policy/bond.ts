import { runnableAccounts } from '../../../../common/models/accounts/runnable-accounts.ts';
import { isLocalProvider, staysNearby } from '../../../../common/models/providers.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Services } from '../../../services.ts';
import type { KvStore } from '../../../storage/kv-store.ts';
import type { RouteRequest } from '../route-request.ts';
import type { EffectivePolicy, Pin } from './effective-policy.ts';
import { effectivePolicy, isInBand, settingsModel } from './effective-policy.ts';
import { type ModelPlace, placesOfModels } from './former-homes.ts';

type Needs = Pick<Services, 'kv' | 'settings' | 'accounts' | 'catalog'>;

/**
 * A model that a person chose, and that may not be replaced without their yes: one picked for this work by any other, a
 * nearby one that is pinned by any that the words would leave the person's network for.
 */
export interface Bond {
  by: 'pick' | 'agent' | 'settings';
  modelId: string;
  model?: CatalogModel;
  nearby: boolean;
}

interface BondFacts {
  request: Pick<RouteRequest, 'picked' | 'free'>;
  /** The agent's own, also for a part of its work. */
  policy: EffectivePolicy;
  settingsModel?: Pin;
  places: readonly ModelPlace[];
  find(name: string): CatalogModel | undefined;
}

export function bondOf({ request, policy, settingsModel, places, find }: BondFacts): Bond | undefined {
  const bondTo = (by: Bond['by'], modelId: string): Bond => {
    const model = find(modelId);
    return { by, modelId, model, nearby: isNearbyModel(model?.id ?? modelId, model, places) };
  };
  if (request.free) return undefined;
  if (request.picked) return bondTo('pick', request.picked);
  const pin = policy.pin?.self ? undefined : policy.pin;
  if (pin) return nearbyOnly(bondTo('agent', pin.modelId));
  const bond = settingsModel && nearbyOnly(bondTo('settings', settingsModel.modelId));
  return bond?.model && !isInBand(policy, bond.model) ? undefined : bond;
}

/** The agent's own, whatever was picked for a line. */
export function ownBond(services: Needs, agent: Pick<Agent, 'modelPolicy'>): Bond | undefined {
  const { catalog, kv, settings } = services;
  return bondOf({
    request: {},
    policy: effectivePolicy(kv, agent),
    settingsModel: settingsModel(settings.get().routing, false),
    places: placesOfModels(services),
    find: (name) => catalog.index().findModel(name),
  });
}

/** What this model is told stays on this PC or in its network. */
export function staysNearbyOn(services: Pick<Services, 'accounts' | 'kv' | 'catalog'>, modelId: string): boolean {
  return isNearbyModel(modelId, services.catalog.index().findModel(modelId), placesOfModels(services));
}

/** Whether a picked model keeps words nearby that would go further in the agent's other turns. */
export function worksApart(services: Needs, agent: Pick<Agent, 'modelPolicy'>, picked: string): boolean {
  return staysNearbyOn(services, picked) && !ownBond(services, agent) && modelsAway(services);
}

/** Some account takes words out of the person's network. */
export function modelsAway({ accounts }: Pick<Services, 'accounts'>): boolean {
  return runnableAccounts(accounts.list()).some((account) => !staysNearby(account));
}

function nearbyOnly(bond: Bond): Bond | undefined {
  return bond.nearby ? bond : undefined;
}

/** Also of a model that the catalog no longer has, whose id still names its connection. */
function isNearbyModel(id: string, model: CatalogModel | undefined, places: readonly ModelPlace[]): boolean {
  const connection = id.slice(0, Math.max(0, id.indexOf(':')));
  const serving = places.filter((account) =>
    model ? accountServes(account, model) : account.id === connection || account.provider === connection,
  );
  if (model?.caps.passedOn) return false;
  return serving.length > 0 ? serving.some(staysNearby) : isLocalProvider(connection);
}

// The person's yes to another model in a pinned one's place. It holds until the pinned model runs again.

const standIns = 'stand_in';
const workKey = 'work';

type Bound = Pick<Bond, 'by' | 'modelId'>;

export function allowStandIn(kv: KvStore, agentId: string, { by, modelId }: Bound, at: number): void {
  kv.set(standIns, by === 'agent' ? agentId : workKey, modelId, at);
}

export function mayStandIn(kv: KvStore, agentId: string, { by, modelId }: Bound): boolean {
  return by !== 'pick' && kv.get(standIns, by === 'agent' ? agentId : workKey) === modelId;
}

/** The models in whose place others may work for the agent. */
export function modelsStoodInFor(kv: KvStore, agentId: string): string[] {
  return [agentId, workKey].flatMap((key) => kv.get<string>(standIns, key) ?? []);
}

export function endStandIn(kv: KvStore, modelId: string): void {
  for (const { key, value } of kv.list(standIns)) if (value === modelId) kv.delete(standIns, key);
}
