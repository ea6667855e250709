import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { memberKindOf } from '../../../common/chats/members.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { classifyMembers, requireStartChats } from '../../visibility/colleague-chat-rights.ts';
import { madeAt } from './linked-times.ts';

const maxTitle = 120;

/**
 * A chat that a member started on their PC, with somebody of the company. Fails where the page would refuse it: the
 * member's own agents are nobody here, so a private chat of theirs is refused too.
 */
export function takenChat(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'numbers' | 'agents' | 'devices'>,
  id: string,
  state: JsonObject,
  colleague: Person,
  deviceId: string,
): JsonObject | undefined {
  const now = services.clock.now();
  const given = asObjects(state.members).filter(({ left_at }) => left_at === null);
  const ids = given.map(({ member_id }) => asText(member_id));
  requireStartChats(colleague);
  const { agentIds, people, owner } = classifyMembers(services, colleague, ids);
  const others = [...agentIds, ...people, ...(owner ? [humanId] : [])];
  if (!ids.includes(humanId) || others.length === 0) return undefined;

  const lead = given.find(({ member_id, role }) => role === 'lead' && agentIds.includes(asText(member_id)))?.member_id;
  const roleOf = (memberId: string) => (memberId === colleague.id ? 'owner' : memberId === lead ? 'lead' : 'member');
  const { direct, room } = jsonObject<ChatSettings>(state.settings) ?? {};
  const [other = ''] = others;
  const isPair = direct === true && others.length === 1;
  const settings: ChatSettings = {
    ...(room === true && { room }),
    ...(isPair && { direct: true, directPair: orderedPair(colleague.id, other) }),
    ...(!owner && people.length > 0 && { peopleChat: true }),
  };
  const createdAt = madeAt(services, deviceId, asNumber(state.created_at));
  return {
    id,
    title: firstChars(asText(state.title), maxTitle),
    title_named: state.title_named === 1 ? 1 : 0,
    created_by: colleague.id,
    settings: toJson(settings),
    created_at: createdAt,
    updated_at: now,
    members: [colleague.id, ...others].map((memberId) => ({
      member_id: memberId,
      kind: memberKindOf(memberId),
      role: roleOf(memberId),
      joined_at: createdAt,
      left_at: null,
    })),
  };
}
