import { bridgeKinds } from '../../../common/bridges/bridge-kinds.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { accountHoldText } from '../../../common/models/accounts/hold-text.ts';
import type { ModelTier } from '../../../common/models/model-tiers.ts';
import { isManager } from '../../../common/org/agent-role.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { type CatalogModel, relativeCost } from '../../../common/records/catalog-model.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { brief, countOf, cutText, cutTrimmed } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { dotted, joined, section } from '../../../common/text/wording.ts';
import { linkedPcs } from '../../devices/linked-pcs.ts';
import { decisionStatus, embeddingStatus, modelUsesLine } from '../../models/uses/model-uses.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import type { Services } from '../../services.ts';
import { DeviceTokens } from '../../storage/devices/device-tokens.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';

const tierScores: Partial<Record<ModelTier, number>> = { frontier: 2000, strong: 1000 };
const maxChars = 1650;

export const appStatusTool = defineTool({
  name: 'app.status',
  description:
    "Shows this app's state: agents, accounts, models, linked PCs, phones and bridges. It is the one-call overview; devices.list, models.list and spaces.list hold the detail.",
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'inside',
  needs: {},
  describe: () => reversibleEffect("Read the app's state"),
  run(_, { services }) {
    const facts = appStatusFacts(services);
    return { ...textResult(appStatusText(facts) || "The app's state could not be read right now."), structured: facts };
  },
});

const leastItemChars = 12;

/** As many items as fit into `limit` characters, then how many more there are. The first one always shows. */
export function fitList(
  prefix: string,
  items: readonly string[],
  limit: number,
  separator = ', ',
  none = 'none',
): string {
  const [first, ...others] = items;
  if (first === undefined) return cutText(prefix + none, limit);
  const more = (rest: number) => (rest > 0 ? ` +${rest} more` : '');
  let rest = others.length;
  const room = limit - prefix.length - more(rest).length;
  if (first.length > room) return prefix + cutText(first, Math.max(leastItemChars, room)) + more(rest);
  let line = prefix + first;
  for (const item of others) {
    if ((line + separator + item + more(rest - 1)).length > limit) break;
    line += separator + item;
    rest--;
  }
  return line + more(rest);
}

type AppStatusFacts = Partial<ReturnType<typeof appStatusFacts>>;

/** A fact whose source cannot be read is absent, and named in `unread`. */
function appStatusFacts(services: Services) {
  const { settings, agents, log } = services;
  const unread: string[] = [];
  const fact = <Fact>(source: string, read: (services: Services) => Fact) => {
    try {
      return read(services);
    } catch (error) {
      log.debug('setup fact skipped', { source, error: errorText(error) });
      unread.push(source);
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
  const all = { ...facts, unread: unread.length > 0 ? unread : undefined };
  return dropUndefined<typeof all>(all);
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

type Fact<Key extends keyof AppStatusFacts> = NonNullable<AppStatusFacts[Key]>;

function appStatusText(facts: AppStatusFacts): string {
  const text = section('## App status (live)', appStatusLines(facts));
  return cutTrimmed(text, maxChars);
}

function appStatusLines(facts: AppStatusFacts): string[] {
  const { onboarding, spaces, agents, accounts, models, uses, routing, linkedPcs, phones, bridges, unread } = facts;
  const spaceNames = spaces?.map(({ name, kind }) => `${short(name)} (${kind})`);
  const accountNames = accounts?.map(
    ({ label, provider, state, plan, hold }) =>
      `${label} (${joined(', ', [provider, state, plan && `plan ${plan}`, hold])})`,
  );
  const pcNames = linkedPcs?.map(({ name, online }) => `${short(name)} (${online ? 'online' : 'offline'})`);
  const bind = phones?.bind && `browsers reach this PC over ${phones.bind}`;
  return presentTexts([
    unread && `- Could not be read now: ${unread.join(', ')}`,
    onboarding && `- First run: ${onboarding.completed ? 'finished' : 'not finished'}`,
    spaceNames && fitList('- Spaces: ', spaceNames, 150),
    agents && agentsLine(agents),
    accountNames && fitList('- Accounts: ', accountNames, 320, '; ', 'none connected'),
    models && cutText(modelsLine(models), 130),
    uses && cutText(`- ${modelUsesLine(uses)}`, 300),
    routing && `- Routing: cost mode ${routing.costMode} · paid use ${routing.paidFallback ? 'on' : 'off'}`,
    pcNames && fitList('- Linked PCs: ', pcNames, 130),
    phones && cutText(dotted([`- Phones/browsers paired on this PC: ${phones.paired}`, bind]), 115),
    bridges && cutText(bridgesLine(bridges), 105),
  ]);
}

function short(name: string): string {
  return cutText(name, 32);
}

function agentsLine({ active, bySpace }: Fact<'agents'>): string {
  const start = `- Agents: ${active} active`;
  const [first] = bySpace;
  if (!first?.space) return cutText(start + managersSuffix(first?.managers ?? []), 230);
  const groups = bySpace.map(({ space, count, managers }) => `${short(space)} ${count}${managersSuffix(managers)}`);
  return fitList(`${start} – `, groups, 230, ' · ');
}

function managersSuffix(names: string[]): string {
  if (names.length === 0) return '';
  const rest = names.length > 2 ? ` +${names.length - 2}` : '';
  return ` (${names.length > 1 ? 'managers' : 'manager'} ${names.slice(0, 2).map(short).join(', ')}${rest})`;
}

function modelsLine({ strong, other }: Fact<'models'>): string {
  if (strong.length > 0) return `- Strong model: usable – ${strong.slice(0, 3).map(short).join(', ')}`;
  return `- Strong model: none usable (${other.length > 0 ? `usable: ${other.slice(0, 2).join(', ')}` : 'no model usable'})`;
}

function bridgesLine(messengers: Fact<'bridges'>): string {
  const texts = messengers.map(({ name, statuses }) => {
    if (statuses.length === 0) return `${name} off`;
    const counts = [...new Set(statuses)].map((one) => `${statuses.filter((each) => each === one).length} ${one}`);
    return `${name} on – ${countOf(statuses.length, 'chat')} (${counts.join(', ')})`;
  });
  return `- Chat bridges on this PC: ${texts.join('; ')}`;
}
