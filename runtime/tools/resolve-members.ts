// How a tool turns what an agent calls somebody into a member id.

import { isExternalId } from '../../common/chats/external-ids.ts';
import { calledBy, calledOwner } from '../../common/chats/mentions.ts';
import { throwBadRequest } from '../../common/errors.ts';
import { humanId, isHumanId, isOtherHuman, isPersonId, ownerEntryId, systemId } from '../../common/ids.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';
import { meantBy, severalText } from '../../common/named.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { Person } from '../../common/records/person.ts';
import { capitalized, firstChars } from '../../common/text/cut-text.ts';
import { archivedText } from '../org/chats/member-checks.ts';
import type { Services } from '../services.ts';
import { agentsFor, peopleFor, readerOfTurn } from '../visibility/company-lists.ts';
import { isHumanMemberId } from '../visibility/member-ids.ts';
import { memberDisplayName, personName } from '../visibility/member-names.ts';
import { isPrivateSpace } from '../visibility/private-space.ts';
import { ownerReads } from '../visibility/readers.ts';
import { spacesOfPerson } from '../visibility/visible-agents.ts';
import type { ToolContext } from './tool-context.ts';

type NamingContext = Pick<ToolContext, 'services' | 'agent'> & { runId?: string };

interface Named {
  id: string;
  name: string;
}

interface Unresolved {
  refused: string;
  /** The name fits more than one. */
  isSeveral?: true;
}

const idLike = /^[a-z]{2,4}_(\S+)$/;
const maxListed = 12;

/** The ids, each once, or the first refusal. */
export function resolveMemberIds(context: NamingContext, names: readonly string[]): string[] | Unresolved {
  const ids = new Set<string>();
  for (const name of names) {
    const id = resolveMemberId(context, name);
    if (typeof id !== 'string') return id;
    const refused = memberIdProblem(context, id);
    if (refused) return { refused };
    ids.add(id);
  }
  return [...ids];
}

/** Why an id cannot be made a member; nothing when it can. */
export function memberIdProblem({ services }: NamingContext, id: string): string | undefined {
  if (isHumanMemberId(services, id)) return undefined;
  const colleague = isHumanId(id) && services.people.colleagues().find((one) => one.id === id);
  if (colleague) {
    const person = personName(services);
    return `${colleague.name} is in the company that ${person} works for, and nothing that I make here gets there: no to-do, ask or chat. ${capitalized(person)} can write to them.`;
  }
  if (isPersonId(id)) return `${id} is not a person of the organisation (any more).`;
  return services.agents.get(id) ? undefined : `Unknown agent ${id}.`;
}

/** The same for a call that ends with the refusal. */
export function requireMemberIds(context: NamingContext, names: readonly string[]): string[] {
  const ids = resolveMemberIds(context, names);
  return Array.isArray(ids) ? ids : throwBadRequest(ids.refused);
}

/** An agent's name becomes its id, also in a list of the same arguments. Whoever names several is asked which. */
export function withAgentIds(context: NamingContext, names: readonly string[], args: JsonObject): JsonObject {
  const entries = Object.entries(args).map(([name, given]) => {
    if (names.includes(name) && typeof given === 'string') return [name, agentIdOf(context, given)];
    const items = names.length > 0 && Array.isArray(given) ? given : undefined;
    return [name, items?.map((item) => (isPlainObject(item) ? withAgentIds(context, names, item) : item)) ?? given];
  });
  return Object.fromEntries(entries);
}

/**
 * The same for a method, which would answer for nobody as for an agent who has nothing, and for a person whom it is not about as
 * if their time were free.
 */
export function withNamedMembers(
  context: Omit<NamingContext, 'agent'>,
  named: readonly (readonly [param: string, whose: 'an agent' | 'anybody'])[],
  params: JsonObject,
): JsonObject {
  const ids = named.flatMap(([param, whose]) => {
    const given = params[param];
    if (typeof given !== 'string') return [];
    const id = anybodysId(context, param, given);
    if (whose === 'an agent' && isHumanId(id))
      throwBadRequest(`${capitalized(memberDisplayName(context.services, id))} is no agent.`, { param });
    return [[param, id]];
  });
  return ids.length > 0 ? { ...params, ...Object.fromEntries(ids) } : params;
}

function anybodysId(context: Omit<NamingContext, 'agent'>, param: string, given: string): string {
  const { services, runId } = context;
  if (services.agents.get(given) || isHumanId(given) || given === systemId) return given;
  const agents = agentsFor(services, readerOfTurn(services, runId));
  const [first, ...others] = matchByName([...nameablePeople(context), ...agents.flatMap(namedAgent)], given);
  if (first) return others.length > 0 ? throwBadRequest(severalText(given, [first, ...others])) : first.id;
  return isPersonWord(given) ? humanId : throwBadRequest(`Nobody is called "${firstChars(given, 80)}".`, { param });
}

function agentIdOf({ services, runId }: NamingContext, given: string): string {
  if (!given.trim() || services.agents.get(given)) return given;
  const meant = meantBy(given, agentsFor(services, readerOfTurn(services, runId)), calledBy);
  if (meant.is === 'several') throwBadRequest(severalText(given, meant.things));
  return meant.is === 'one' ? meant.thing.id : given;
}

function resolveMemberId(context: NamingContext, given: string): string | Unresolved {
  const name = given.trim();
  if (name === humanId) return humanId;
  // Where the person works for somebody else, that is the company's owner.
  if (name === ownerEntryId) return context.services.people.nameOf(name) === undefined ? humanId : name;
  const known = context.services.agents.get(name);
  if (isPersonId(name) || (known && mayName(context)(known))) return name;
  const agents = agentsFor(context.services, ownerReads).filter(mayName(context)).flatMap(namedAgent);
  const madeUpId = idLike.exec(name)?.[1]?.replace(/[_-]/g, ' ');
  const matches = madeUpId ? matchByName(agents, madeUpId) : matchByName([...nameablePeople(context), ...agents], name);
  const [first, second] = matches;
  if (!first && isPersonWord(name)) return humanId;
  if (!first) return { refused: `Nobody is called "${name}". Who I can name: ${whoCanBeNamed(context)}.` };
  return second ? { refused: severalText(name, matches), isSeveral: true } : first.id;
}

/** What the owner is called in all that agents read. */
export function isPersonWord(said: string): boolean {
  return /^(?:the )?person$/i.test(said.trim());
}

/** In a turn for others, the agent's own team is theirs to work with, but not to be told of. */
function mayName({ services, agent: own, runId }: NamingContext): (agent: Agent) => boolean {
  const reader = readerOfTurn(services, runId);
  const { spaceId, managerId } = services.agents.get(own.id) ?? own;
  return (agent) => {
    const isInTeam = agent.spaceId === spaceId || agent.id === managerId || agent.managerId === own.id;
    return reader.seesAgent(agent) || (isInTeam && !isPrivateSpace(services, agent.spaceId));
  };
}

function whoCanBeNamed(context: NamingContext): string {
  const reader = readerOfTurn(context.services, context.runId);
  const people = peopleFor(context.services, reader).filter(isActiveColleague);
  const others = [...agentsFor(context.services, reader), ...people].map(label);
  return [
    ...others.slice(0, maxListed),
    ...(others.length > maxListed ? ['…'] : []),
    ...namedOwner(context.services).slice(0, 1).map(label),
  ].join(', ');
}

export function isAgentMemberId(id: string): boolean {
  return !isHumanId(id) && id !== systemId && !isExternalId(id);
}

/**
 * Why these members cannot share a chat: an archived agent would read nothing there, and a colleague works only with the agents
 * of the spaces they were given.
 */
export function spacesCheck({ services }: NamingContext, current: readonly string[], added: readonly string[]) {
  const all = [...current, ...added];
  const agents = all.flatMap((id) => services.agents.get(id) ?? []);
  const archived = archivedText(services, added);
  if (archived) return archived;
  for (const colleague of all.filter(isPersonId).flatMap((id) => services.people.get(id) ?? [])) {
    const hasSpace = spacesOfPerson(services.db, colleague);
    const outside = agents.find(
      ({ id, spaceId }) => !(current.includes(id) && current.includes(colleague.id)) && !hasSpace(spaceId),
    );
    if (outside)
      return `${colleague.name} does not work with ${outside.name} (not in the spaces the person gave them).`;
  }
  return undefined;
}

function namedAgent(agent: Agent): Named[] {
  return calledBy(agent).map((name) => ({ id: agent.id, name }));
}

function namedOwner({ settings }: Pick<Services, 'settings'>): Named[] {
  const { id, names } = calledOwner(settings.get().profile.name);
  return names.map((name) => ({ id, name }));
}

function nameablePeople({ services, runId }: Omit<NamingContext, 'agent'>): Named[] {
  return [...namedOwner(services), ...peopleFor(services, readerOfTurn(services, runId)).filter(isActiveColleague)];
}

function isActiveColleague({ id, status }: Person): boolean {
  return isOtherHuman(id) && status !== 'revoked';
}

/** By the whole name, else by its first word. The person has several names and counts once. */
function matchByName(members: Named[], given: string): Named[] {
  const firstWord = ({ name }: Named) => name.trim().split(/\s/)[0] ?? '';
  for (const nameOf of [({ name }: Named) => name, firstWord]) {
    const meant = meantBy(given, members, nameOf);
    const found = meant.is === 'one' ? [meant.thing] : meant.is === 'several' ? meant.things : [];
    if (found.length > 0) return found.filter(({ id }, at) => found.findIndex((other) => other.id === id) === at);
  }
  return [];
}

function label({ id, name }: Named): string {
  return `${name} (${id})`;
}
