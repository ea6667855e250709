import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { ChatSettings, Conversation, Member } from '../../../common/records/conversation.ts';
import { newRecordId } from '../../numbers/new-record-id.ts';
import type { Services } from '../../services.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { refuseMixedCompanies } from '../../sync/members/chat-sides.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { chooseLead } from './choose-lead.ts';
import { settingsToStore } from './company-room-settings.ts';
import { requireAgent, requireInCompany } from './member-checks.ts';

export interface NewChat {
  id?: string;
  title?: string;
  agentIds: readonly string[];
  /** Whether the owner is a member; true unless said otherwise. */
  humans?: boolean;
  people?: readonly string[];
  createdBy: string;
  lead?: string;
  settings?: ChatSettings;
  spaceId?: string;
}

export function createChat(services: Services, input: NewChat): Conversation {
  const { createdBy, humans = true } = input;
  const agentIds = [...new Set(input.agentIds)];
  const agents = agentIds.map((id) => requireAgent(services, id));
  const people = [...new Set(input.people)].filter((id) => id !== humanId);
  for (const id of people) requireInCompany(services, id);
  refuseMixedCompanies(services, people, agentIds);
  if (agents.length === 0 && people.length === 0 && !humans) {
    throw new OstrelError('bad_request', 'A chat needs at least one member.');
  }
  // The room of a task comes with it.
  if (!input.id) refuseFlood(services, createdBy, 'conversations');

  const time = services.clock.now();
  const id = input.id ?? newRecordId(services.db, 'ch', time, createdBy);
  // Else other PCs would take it for the chat of that id which was removed.
  const removed = input.id ? new SyncUnits(services.db).get('conversations', id) : undefined;
  const now = Math.max(time, removed?.gone ? removed.at + 1 : 0);
  const title = input.title?.trim() ?? '';
  const chat = dropUndefined<Conversation>({
    id,
    title,
    titleNamed: title !== '' || input.id !== undefined,
    spaceId: input.spaceId ?? agents[0]?.spaceId,
    createdBy,
    pinned: false,
    settings: settingsToStore(id, { ...input.settings, ...(!humans && people.length > 0 && { peopleChat: true }) }),
    lastSeq: 0,
    createdAt: now,
    updatedAt: now,
  });
  const lead = chooseLead({ agentIds, createdBy, explicit: input.lead, agents: services.agents });

  const store = services.chats.conversationStore;
  const join = (memberId: string, kind: Member['kind'], role: Member['role']) =>
    store.upsertMember({ conversationId: id, memberId, kind, role, readSeq: 0, joinedAt: now });
  services.db.tx(() => {
    store.insert(chat);
    for (const who of humans ? [humanId, ...people] : people)
      join(who, 'human', who === createdBy ? 'owner' : 'member');
    for (const agentId of agentIds) join(agentId, 'agent', agentId === lead ? 'lead' : 'member');
  });
  return chat;
}
