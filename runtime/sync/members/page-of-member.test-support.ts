import type { Services } from '../../services.ts';
import { colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatSummaryForColleague } from '../../visibility/chats-for-others.ts';
import { messageForColleague } from '../../visibility/lines-for-others.ts';
import { personForColleague } from '../../visibility/person-for-colleague.ts';
import { taskForColleague } from '../../visibility/task-for-colleague.ts';
import { agentForColleague, agentsVisibleTo } from '../../visibility/visible-agents.ts';

/** All that a colleague's page of this PC would show now, as JSON. */
export function pageOf(services: Services, personId: string): string {
  const { chats, tasks, agents, people, db } = services;
  const person = people.repo.get(personId);
  if (!person || person.status === 'revoked') return '';
  const read = chats.list({ includeHidden: true, threads: true }).flatMap((chat) => {
    const access = colleagueChatAccess(db, personId, chat.id);
    if (!access) return [];
    const lines = chats.messages(chat.id, { limit: 500 }).filter(({ createdAt }) => readsTime(access, createdAt));
    return {
      chat: chatSummaryForColleague(services, personId, chat, access),
      lines: lines.map((line) => messageForColleague(services, personId, line)),
    };
  });
  const work = tasks.list({ readableByColleague: personId, includeSteps: true, limit: 1000 });
  const isVisible = agentsVisibleTo(db, person);
  // An agent that runs on their PC is theirs to read there.
  const visible = agents.list({ includeArchived: true }).filter(isVisible);
  return JSON.stringify([
    read,
    work.map((task) => taskForColleague(services, personId, task)),
    visible.map((agent) => agentForColleague(personId, agent, person.role === 'ceo')),
    people.list().map((other) => personForColleague(personId, other, person.role === 'ceo')),
  ]);
}
