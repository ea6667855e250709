import { throwBadRequest } from '../../common/errors.ts';
import { meantBy, severalText } from '../../common/named.ts';
import { agentsAway } from '../models/home/agents-away.ts';
import { directChatIdOf, openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { isTaskId } from '../org/task-rooms/task-room.ts';
import type { Services } from '../services.ts';
import { colleagueView } from '../visibility/colleague-turn.ts';
import { strangersReached } from '../visibility/whom-it-reaches.ts';
import { resolveMemberIds, spacesCheck } from './resolve-members.ts';

interface Namer {
  agentId: string;
  runId?: string;
}

/**
 * Agents also name a chat by its title, or by who is in it: that is their 1:1 with them. Whoever names several is asked which; what
 * nothing is called stays as it was said.
 */
export function chatNamed(services: Services, namer: Namer, said: string): string {
  const { chat, other } = chatOrMember(services, namer, said);
  return chat ?? ((other && directChatIdOf(services, namer.agentId, other)) || said);
}

/** The same for whoever writes there, and so begins it, where `chat.direct` would ask nobody. */
export function chatToWriteIn(services: Services, namer: Namer, said: string): string {
  const { agentId, runId = '' } = namer;
  const { chat, other } = chatOrMember(services, namer, said);
  if (chat || !other) return chat ?? said;
  const known = directChatIdOf(services, agentId, other);
  if (known) return known;
  const context = { services, agent: services.agents.require(agentId), runId };
  const reach = { people: [other] };
  const isOpen =
    !colleagueView(services, runId) &&
    !spacesCheck(context, [], [agentId, other]) &&
    strangersReached(services, runId, reach).length === 0 &&
    agentsAway(services, { agentId, runId }, reach).length === 0;
  return isOpen ? openDirectChat(services, agentId, other) : said;
}

function chatOrMember(services: Services, { agentId, runId }: Namer, said: string): { chat?: string; other?: string } {
  const agent = services.agents.get(agentId);
  if (!agent || isTaskId(services, said) || services.chats.get(said)) return {};
  const members = resolveMemberIds({ services, agent, runId }, [said]);
  if (!Array.isArray(members) && members.isSeveral) throwBadRequest(members.refused);
  const other = Array.isArray(members) ? members.find((id) => id !== agentId) : undefined;

  const view = colleagueView(services, runId);
  const chats = services.chats.conversationStore
    .list({ forMember: agentId, includeArchived: true })
    .filter(({ id, settings }) => !settings.direct && (!view || view.readsFrom(id) !== undefined));
  const meant = meantBy(said, chats, ({ title }) => title);
  // An old chat of the two may still be called after one of them.
  const isTheirs = (id: string) =>
    other !== undefined && services.chats.members(id).every(({ memberId }) => [agentId, other].includes(memberId));
  const titled = (meant.is === 'one' ? [meant.thing] : meant.is === 'several' ? meant.things : []).filter(
    ({ id }) => !isTheirs(id),
  );
  const fitting = [
    ...titled.map(({ id, title }) => ({ id, name: title })),
    ...(other ? [{ id: other, name: said }] : []),
  ];
  if (fitting.length > 1) throwBadRequest(severalText(said, fitting));
  return { chat: titled[0]?.id, other };
}
