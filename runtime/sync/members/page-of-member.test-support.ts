import type { Services } from '../../services.ts';
import { personChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatSummaryForPerson } from '../../visibility/chat-for-person.ts';
import { messageForPerson } from '../../visibility/message-for-person.ts';
import { personRecordForPerson } from '../../visibility/person-record.ts';
import { taskForPerson } from '../../visibility/task-for-person.ts';
import { agentForColleague, agentsVisibleTo } from '../../visibility/visible-agents.ts';

/** All that a colleague's page of this PC would show now, as JSON. */
export function pageOf(services: Services, personId: string): string {
  const { chats, tasks, agents, people, db } = services;
  const person = people.repo.get(personId);
  if (!person || person.status === 'revoked') return '';
  const read = chats.list({ includeHidden: true, threads: true }).flatMap((chat) => {
    const access = personChatAccess(db, personId, chat.id);
    if (!access) return [];
    const lines = chats.messages(chat.id, { limit: 500 }).filter(({ createdAt }) => readsTime(access, createdAt));
    return {
      chat: chatSummaryForPerson(services, personId, chat, access),
      lines: lines.map((line) => messageForPerson(services, personId, line)),
    };
  });
  const work = tasks.list({ readableByPerson: personId, includeSteps: true, limit: 1000 });
  const isVisible = agentsVisibleTo(db, person);
  // An agent that runs on their PC is theirs to read there.
  const visible = agents.list({ includeArchived: true }).filter(isVisible);
  return JSON.stringify([
    read,
    work.map((task) => taskForPerson(services, personId, task)),
    visible.map((agent) => agentForColleague(personId, agent, person.role === 'ceo')),
    people.list().map((other) => personRecordForPerson(personId, other, person.role === 'ceo')),
  ]);
}
