import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { leaderOfWork } from '../../visibility/partner.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';

/** Whom "I" and "my calendar" mean in what this turn follows. */
export function whoWants(context: ToolContext): string {
  const { services, runId } = context;
  return colleaguesBehind(services, runId).find(isHumanId) ?? leaderOfWork(services, context);
}

/** The one person who reads what the agent says in this turn; nobody when others may read it too. */
export function soleReader(context: ToolContext): string | undefined {
  const { chats, db, people } = context.services;
  const chatId = contextChatId(context);
  if (colleaguesBehind(context.services, context.runId).length > 0) return undefined;
  const taskId = context.taskId ?? context.split?.parentTaskId;
  // A colleague also reads the results of what they asked for, and a CEO the company's chats without being a member.
  const isReader = (id: string) =>
    (chatId && colleagueChatAccess(db, id, chatId)) || (taskId && colleagueCanSeeTask(db, id, { id: taskId }));
  if (people.list().some(({ id, status }) => isPersonId(id) && status !== 'revoked' && isReader(id))) return undefined;
  if (!chatId) return humanId;
  const others = chats.members(chatId).filter(({ kind, memberId }) => kind !== 'agent' && memberId !== humanId);
  return others.length > 0 || chats.get(chatId)?.settings.bridged ? undefined : humanId;
}
