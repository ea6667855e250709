import { bridgeKinds } from '../../../common/bridges/bridge-kinds.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { accountHoldText } from '../../../common/models/accounts/hold-text.ts';
import type { ModelTier } from '../../../common/models/model-tiers.ts';
import { isManager } from '../../../common/org/agent-role.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { relativeCost } from '../../../common/records/catalog-model.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { linkedPcs } from '../../devices/linked-pcs.ts';
import { decisionStatus, embeddingStatus } from '../../models/uses/model-uses.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import type { Services } from '../../services.ts';
import { DeviceTokens } from '../../storage/devices/device-tokens.ts';
import { personZone } from '../../storage/person-zone.ts';

export type AppStatusFacts = Partial<ReturnType<typeof appStatusFacts>>;

const tierScores: Partial<Record<ModelTier, number>> = { frontier: 2000, strong: 1000 };

/** A fact whose source cannot be read is absent. */
export function appStatusFacts(services: Services) {
  const { settings, agents, log } = services;
  const fact = <Fact>(source: string, read: (services: Services) => Fact) => {
    try {
      return read(services);
    } catch (error) {
      log.debug('setup fact skipped', { source, error: errorText(error) });
      return undefined;
    }
  };
  const facts = {
    onboarding: fact('onboarding', () => ({ completed: settings.get().onboarding.completed })),
    spaces: fact('spaces', () => agents.spaces.list().map(({ name, kind }) => ({ name, kind }))),
    agents: fact('agents', agentFacts),
    accounts: fact('accounts', accountFacts),
    models: fact('models', modelFacts),
    routing: fact('routing', routingFacts),
    uses: fact('uses', () => ({ decision: decisionStatus(services), embeddings: embeddingStatus(services) })),
    linkedPcs: fact('linkedPcs', linkedPcs),
    phones: fact('phones', phoneFacts),
    bridges: fact('bridges', bridgeFacts),
  };
  return dropUndefined<typeof facts>(facts);
}

function agentFacts({ agents }: Services) {
  const team = agents.list();
  const spaces = agents.spaces.list();
  const group = (space: string, belongs: (agent: Agent) => boolean) => {
    const members = team.filter(belongs);
    const managers = members.filter((agent) => isManager(agent, team)).map(({ name }) => name);
    return { space, count: members.length, managers };
  };
  const groups = [
    ...spaces.map(({ id, name }) => group(name, ({ spaceId }) => spaceId === id)),
    group(spaces.length > 0 ? 'no space' : '', ({ spaceId }) => !spaces.some(({ id }) => id === spaceId)),
  ];
  return { active: team.length, bySpace: groups.filter(({ count }) => count > 0) };
}

function accountFacts(services: Services) {
  return services.accounts.list().map((account) => {
    const facts = {
      provider: account.provider,
      label: cleanName(account.label, account.email),
      state: account.enabled ? account.state : 'disabled',
      plan: brief(account.plan ?? '', 20) || undefined,
      hold: accountHoldText(account, services.clock.now(), personZone(services)),
    };
    return dropUndefined<typeof facts>(facts);
  });
}

function modelFacts({ catalog }: Services) {
  const score = (model: CatalogModel) => (tierScores[model.tier] ?? 0) + Math.round(relativeCost(model) * 100);
  const models = catalog.index().available.toSorted((a, b) => score(b) - score(a));
  return {
    strong: models.filter(({ tier }) => tierScores[tier]).map(({ name }) => name),
    other: models.filter(({ tier }) => !tierScores[tier]).map(({ name, tier }) => `${name} (${tier})`),
  };
}

function routingFacts({ settings }: Services) {
  const { costMode, allowPaidFallback } = settings.get().routing;
  return { costMode, paidFallback: allowPaidFallback === true };
}

function phoneFacts({ db, clock, settings }: Services): { paired: number; bind?: string } {
  const bind = settings.get().pwa?.bind;
  const paired = new DeviceTokens(db, clock).devices().length;
  return dropUndefined({ paired, bind: bind === 'localhost' ? undefined : bind });
}

function bridgeFacts({ db }: Services) {
  const bridges = new BridgeStore(db).list();
  return Object.entries(bridgeKinds).map(([id, { name }]) => ({
    name,
    statuses: bridges.flatMap(({ kind, status }) => (kind === id ? status : [])),
  }));
}
