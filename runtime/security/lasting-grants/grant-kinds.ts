import { canonicalJson } from '../../../common/canonical-json.ts';
import { appSource } from '../../../common/origin.ts';
import type { GrantKind } from '../../../common/records/lasting-grant.ts';
import { hasPlaces, placeLists, stillOpen } from '../../../common/security/open-places.ts';
import {
  type PermissionCategory,
  permissionCategories,
  permissionLabels,
  type SecuritySettings,
} from '../../../common/security/security-settings.ts';
import type { Services } from '../../services.ts';
import { isMailSender } from '../../visibility/colleague-ids.ts';
import { crowdNames, hasLeft, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { everythingAsks, isNeverForMail } from '../gate/colleague-rights.ts';
import { agentName } from '../gate/gate-names.ts';
import type { ConnectorPass, LoginPass, ToolPass } from '../gate/gate-request.ts';
import { loginPass } from '../secrets/login-pass.ts';

/** Those for whom an agent works in a turn. What the owner allows them for good holds for them together, with this agent. */
export interface Crowd {
  agentId: string;
  people: readonly string[];
}

/** What an answer opened, by kind. */
export interface Granted {
  /** A stored login, for a site other than its own. */
  login: LoginPass & { crowd?: Crowd };
  /** A connected app, which may pass on what it is told. */
  app: ConnectorPass;
  /** A tool of a connected app: it costs nothing, or can spend money. */
  tool: ToolPass;
  /** What the settings do not open for these people. */
  people: Crowd & { opened?: Partial<SecuritySettings> };
  /** Replies to one address, in the matter of a mailbox. */
  reply: Crowd & { address: string };
  /** Words, but no files, for one member in the matters of these people. */
  hearer: Crowd & { hearer: string };
}

interface Kind<Given> {
  /** All that it was given for. It is found by that: for another login, account or person under the same id there is none. */
  of(services: GrantServices, given: Given): unknown[];
  /** Nothing once that is gone. */
  told(
    services: Pick<Services, 'secrets' | 'agents' | 'apps' | 'people'>,
    given: Given,
  ): { title: string; detail: string } | undefined;
  /** What agents are still not asked about once it is taken back, since another yes opens the same or a part of it. */
  stays(services: Pick<Services, 'people'>, given: Given, besides: Besides): string[];
}

/** What is open without it. */
export interface Besides {
  settings: SecuritySettings;
  granted<Name extends GrantKind>(kind: Name): Granted[Name][];
}

export type GrantServices = Pick<Services, 'kv' | 'clock' | 'people' | 'agents' | 'numbers'>;

export const kinds: { [Name in GrantKind]: Kind<Granted[Name]> } = {
  login: {
    of: (services, { id, entry, site, crowd }) => [id, entry, site, ...(crowd ? crowdFacts(services, crowd) : [])],
    told(services, { id, entry, site, crowd }) {
      const { store } = services.secrets;
      const stored = store.group(id) ?? store.secret(id);
      if (!stored || loginPass(stored, site).entry !== entry) return undefined;
      return {
        title: `"${stored.label}" on ${site}`,
        detail: `${askerName(services, crowd)} may sign in there with it`,
      };
    },
    stays(_, { id, entry, host, crowd }, { granted }) {
      const isOpen = ({ site, ...other }: Granted['login']) =>
        other.id === id && other.entry === entry && site === host && isSameCrowd(other.crowd, crowd);
      return granted('login').some(isOpen) ? [`it stays open on ${host}`] : [];
    },
  },
  app: {
    of: (_, { id, key }) => [id, key],
    told(services, app) {
      const connector = connectorOf(services, app);
      return connector && { title: connector.name, detail: 'Any agent may tell it things, which it may pass on' };
    },
    stays(_, { id, key }, { settings, granted }) {
      const free = granted('tool').filter((tool) => tool.id === id && tool.key === key && !tool.spends);
      // The chosen sites are none of an app's.
      const web = stillOpen({ web: 'yes' }, { ...settings, webDomains: [] });
      return [...web, ...free.map(({ name }) => `${name} still costs nothing`)];
    },
  },
  tool: {
    of: (_, { id, key, offered }) => [id, key, offered],
    told(services, tool) {
      const connector = connectorOf(services, tool);
      return (
        connector && {
          title: tool.name,
          detail: tool.spends
            ? 'It can cost money, so Secure mode keeps it closed'
            : 'It costs nothing, so no agent asks about money',
        }
      );
    },
    stays(_, { id, key }, { settings, granted }) {
      const apps = granted('app').filter((app) => app.id === id && app.key === key);
      return [
        ...stillOpen({ money: 'yes' }, settings),
        ...apps.map(({ name }) => `any agent may still tell ${name} things`),
      ];
    },
  },
  people: {
    of: crowdFacts,
    told(services, { opened = {}, ...crowd }) {
      const isForMail = crowd.people.some(isMailSender);
      const isOpen = (name: string) => !isForMail || !isNeverForMail(name);
      const detail = openedTexts(Object.fromEntries(Object.entries(opened).filter(([name]) => isOpen(name))));
      return detail.length > 0 ? { title: askerName(services, crowd), detail: detail.join(' · ') } : undefined;
    },
    stays: (services, { opened, ...crowd }, { granted }) =>
      granted('hearer')
        .filter((other) => opened?.message === 'yes' && isSameCrowd(other, crowd))
        .map(({ hearer }) => `messages to ${namesOfColleagues(services, [hearer])} stay open`),
  },
  reply: {
    of: (services, { address, ...crowd }) => [address, ...crowdFacts(services, crowd)],
    told: (services, { address, ...crowd }) => ({
      title: askerName(services, crowd),
      detail: `Replies to ${address}`,
    }),
    stays: () => [],
  },
  hearer: {
    of: (services, { hearer, ...crowd }) => [
      hearer,
      services.people.repo.get(hearer)?.revokedAt,
      ...crowdFacts(services, crowd),
    ],
    told: (services, { hearer, ...crowd }) => ({
      title: askerName(services, crowd),
      detail: `Messages to ${namesOfColleagues(services, [hearer])}`,
    }),
    stays: (_, crowd, { granted }) =>
      granted('people')
        .filter((other) => isSameCrowd(other, crowd) && !crowd.people.some(isMailSender))
        .flatMap(({ opened }) => stillOpen({ message: 'yes' }, { ...everythingAsks, ...opened })),
  },
};

function isSameCrowd(one: Crowd | undefined, other: Crowd | undefined): boolean {
  const facts = (crowd: Crowd | undefined) => crowd && canonicalJson([crowd.agentId, [...crowd.people].sort()]);
  return facts(one) === facts(other);
}

/** Nothing once its entry starts something else. */
function connectorOf({ apps }: Pick<Services, 'apps'>, { id, key }: Pick<ConnectorPass, 'id' | 'key'>) {
  return apps.connectors().find((one) => one.id === id && apps.consent.passTo(one, '').key === key);
}

function crowdFacts(services: GrantServices, crowd: Crowd): unknown[] {
  const { kv, agents, people } = services;
  const facts = [...crowd.people].sort().map((id) => {
    // A mailbox stands for those who write to its address.
    const mailbox =
      isMailSender(id) && kv.get<{ generation?: string }>('apps', `mailidentity:${id.slice(appSource('').length)}`);
    if (mailbox) return [id, mailbox.generation];
    return [id, people.repo.get(id)?.revokedAt ?? (hasLeft(services, id) ? 'left' : undefined)];
  });
  return [crowd.agentId, agents.get(crowd.agentId)?.createdAt, ...facts];
}

/** For whom it was given, unless that is the owner. */
export function crowdOf(given: Granted[GrantKind]): Crowd | undefined {
  return 'people' in given ? given : 'crowd' in given ? given.crowd : undefined;
}

/** Since when each of those for whom it was given had had their role. */
export type Places = readonly (number | null)[];

export function placesOf({ people }: GrantServices, given: Granted[GrantKind]): Places {
  return (crowdOf(given)?.people ?? []).map((id) => {
    const person = people.repo.get(id);
    return person ? (person.roleSince ?? person.createdAt) : null;
  });
}

/** What the owner allowed a CEO is no yes for the member that they are later. */
export function isFromLeading(services: GrantServices, given: Granted[GrantKind], places: Places): boolean {
  const now = placesOf(services, given);
  const isMember = (id: string) => (services.people.repo.get(id)?.role ?? 'ceo') !== 'ceo';
  return (crowdOf(given)?.people ?? []).some((id, at) => isMember(id) && now[at] !== places[at]);
}

function askerName(services: Pick<Services, 'agents' | 'apps' | 'people'>, crowd: Crowd | undefined): string {
  if (!crowd) return 'Any agent';
  const nameOf = (id: string) => {
    const mailbox = services.apps.connectors().find((one) => appSource(one.id) === id);
    if (mailbox) return `whoever writes to ${mailbox.name}`;
    return crowdNames(services, [id]) ?? namesOfColleagues(services, [id]);
  };
  return `${agentName(services, crowd)} for ${crowd.people.map(nameOf).join(' and ')}`;
}

function openedTexts(opened: Partial<SecuritySettings>): string[] {
  const whole = Object.entries(opened).flatMap(([name, value]) =>
    value === 'yes' || value === 'all' ? permissionLabels[name as PermissionCategory] : [],
  );
  const places = permissionCategories.filter(hasPlaces).flatMap((name) => {
    const listed = opened[placeLists[name].field] ?? [];
    return listed.length > 0 ? `${permissionLabels[name]}: ${listed.join(', ')}` : [];
  });
  return [...whole, ...places];
}
