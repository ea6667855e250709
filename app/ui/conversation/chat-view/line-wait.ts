import { waitText } from '../../../../common/org/line-waits.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import { type Chat, chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { isOwnLine } from '../../data/lines/line.ts';
import { shownLines } from '../../data/lines/lines-store.ts';
import { activeAgentsById, authorName, mainRunOf, openWorkOf } from '../../data/organisation.ts';
import { pcAway } from '../../data/pc-away.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';

/** Why the person's last line has no answer yet. In a group it names the agent that they have named. */
export function lineWait(chat: Chat): string | undefined {
  const isAlone = chatPartner(chat) !== undefined;
  for (const agentId of awaitedAgents(chat, isAlone)) {
    const text = agentWait(agentId);
    if (text) return isAlone ? text : `${authorName(agentId)} · ${text}`;
  }
  return undefined;
}

function awaitedAgents(chat: Chat, isAlone: boolean): string[] {
  const lines = shownLines(chat.id);
  const at = lines.findLastIndex(isOwnLine);
  const line = lines[at];
  if (!line) return [];
  const hasSpoken = (id: string) =>
    lines.slice(at).some(({ authorId, state }) => authorId === id && !(state === 'streaming' && pcAway(id)));
  return activeMembers(chat)
    .filter(({ kind, memberId, readSeq }) => kind === 'agent' && readSeq < line.seq && !hasSpoken(memberId))
    .map(({ memberId }) => memberId)
    .filter((id) => isAlone || line.mentions.includes(id));
}

function agentWait(agentId: string): string | undefined {
  if (activeAgentsById.value.get(agentId)?.status === 'paused') return waitText('paused');
  const away = pcAway(agentId);
  if (away) return waitText('pcAway', away);
  const run = mainRunOf(agentId);
  if (run) return waitText('elsewhere', { name: workName(run) });
  const held = openWorkOf(agentId)?.held;
  return held && waitText(held.cause, held);
}

function workName({ taskId = '', conversationId = '' }: LiveActivity): string {
  const title = taskRecords.get(taskId)?.title;
  if (title) return `“${title}”`;
  const chat = chatsById.get(conversationId);
  if (!chat) return 'other work';
  return chatPartner(chat) ? 'another chat' : `“${chatTitle(chat)}”`;
}
