import { directPairOf } from '../../../common/chats/direct-pair.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { OstrelError } from '../../../common/errors.ts';
import { meantBy } from '../../../common/named.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { LiveCallAgent } from '../../../common/records/call.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import type { Services } from '../../services.ts';

export type NamedRole = Pick<Agent, 'name' | 'role'>;

type Needs = Pick<Services, 'chats' | 'agents' | 'pcs'>;

/**
 * The chat's agents that can take part in a call, in the order of the members. On a member's PC no voice speaks for the
 * company's agents: they answer from where they work.
 */
export function callAgentsOf(services: Needs, chatId: string): Agent[] {
  return agentsIn(services, chatId).filter((agent) => !isAtCompany(services, agent));
}

/** Of a member's PC: agents of the company read what is said in a call that it holds. */
export function hasAgentsAtCompany(services: Needs, chatId: string): boolean {
  return agentsIn(services, chatId).some((agent) => isAtCompany(services, agent));
}

function agentsIn({ chats, agents }: Needs, chatId: string): Agent[] {
  return chats
    .members(chatId)
    .flatMap(({ kind, memberId }) => (kind === 'agent' ? (agents.get(memberId) ?? []) : []))
    .filter(({ archivedAt }) => archivedAt === undefined);
}

function isAtCompany({ pcs }: Needs, { deviceId = '' }: Agent): boolean {
  const pc = pcs.store.get(deviceId);
  return pc !== undefined && linkRole(pc) === 'employer';
}

/**
 * Archived, or removed from the chat. Others may stay in its calls: with the whole company, agents listen that are in no
 * chat together.
 */
export function hasLeftChat(
  { chats, agents }: Pick<Services, 'chats' | 'agents'>,
  chatId: string,
  agentId: string,
): boolean {
  const agent = agents.get(agentId);
  const member = chats.conversationStore.members(chatId, true).find(({ memberId }) => memberId === agentId);
  return !agent || agent.archivedAt !== undefined || member?.leftAt !== undefined;
}

/** The agent whose chat it is: its only one, or that of a one-to-one chat. */
export function directAgentOf(
  services: Needs,
  chatId: string,
  agents = callAgentsOf(services, chatId),
): string | undefined {
  const ids = agents.map(({ id }) => id);
  const { chats } = services;
  const settings = chats.get(chatId)?.settings;
  if (ids.length < 2 || !settings?.direct) return ids.length === 1 ? ids[0] : undefined;
  const lead = chats.lead(chatId);
  return directPairOf(settings, chats.members(chatId))?.find((id) => ids.includes(id)) ?? ids.find((id) => id === lead);
}

/** For whom a call's voice speaks. */
export function voiceAgentOf(services: Needs, chatId: string): string {
  const agents = callAgentsOf(services, chatId);
  const isThere = (agentId: string | undefined) => agents.some(({ id }) => id === agentId);
  const wishes = [directAgentOf(services, chatId, agents), services.chats.lead(chatId), agents[0]?.id];
  const agentId = wishes.find(isThere);
  if (agentId) return agentId;
  throw new OstrelError('unavailable', 'Realtime voice speaks as an agent of the chat; this chat has none.');
}

/** What a model that answers by names calls the agents of a call, by id: namesakes as "Ben (1.1.5)", which `meantBy` reads. */
export function namesForVoice(agents: readonly Pick<LiveCallAgent, 'agentId' | 'name'>[]): ReadonlyMap<string, string> {
  const named = agents.map(({ agentId: id, name }) => ({ id, name }));
  const isShared = (said: string) => meantBy(said, named, ({ name }) => name).is === 'several';
  return new Map(named.map(({ id, name }) => [id, isShared(name) ? `${name} (${id})` : name]));
}

/** "Ben (does the books)" */
export function nameWithRole({ name, role }: NamedRole): string {
  const shown = withoutEnd(brief(role, 120), /[. ]/);
  return shown ? `${name} (${shown})` : name;
}
