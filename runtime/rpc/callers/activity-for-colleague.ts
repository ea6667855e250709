import { dropUndefined } from '../../../common/columns.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import { chatsOfPerson } from '../../org/people/people-store.ts';
import type { Services } from '../../services.ts';
import { ceoSeesChat } from '../../visibility/ceo-chats.ts';
import { agentsVisibleTo } from '../../visibility/visible-agents.ts';

/** Of work in chats that are closed to them, a colleague learns only that the agent is busy. */
export function activityForColleague(
  { db, agents, people }: Services,
  personId: string,
  entries: readonly LiveActivity[],
): LiveActivity[] {
  const colleague = people.repo.get(personId);
  if (!colleague) return [];
  const seesAgent = agentsVisibleTo(db, colleague);
  const ownChats = chatsOfPerson(db, personId);
  const seesChat = (chatId: string) => ownChats.has(chatId) || (colleague.role === 'ceo' && ceoSeesChat(db, chatId));

  return entries.flatMap((entry) => {
    const { agentId, runId, startedAt, conversationId, split } = entry;
    const agent = agents.get(agentId);
    if (!agent || !seesAgent(agent)) return [];
    const chats = [...new Set([entry.chats ?? [], conversationId ?? []].flat())].filter(seesChat);
    if (chats.length === 0) return split ? [] : { agentId, runId, startedAt, note: '' };
    return dropUndefined({ ...entry, chats, conversationId: chats.find((chatId) => chatId === conversationId) });
  });
}
