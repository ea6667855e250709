import { leadIdOf } from '../../../../../common/chats/members.ts';
import { calledAgent, mentionsIn } from '../../../../../common/chats/mentions.ts';
import type { Agent } from '../../../../../common/records/agent.ts';
import { activeMembers, agentMembers } from '../../../data/chats/chat-members.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import type { Draft } from '../../../data/drafts/draft.ts';
import { findLine } from '../../../data/lines/lines-store.ts';
import { activeAgentsById } from '../../../data/organisation.ts';

/** The chat's agents that can still answer, in the order they joined. */
export function chatAgents(chat: Chat): Agent[] {
  return agentMembers(chat).flatMap((agentId) => activeAgentsById.value.get(agentId) ?? []);
}

export function mentionedAgents(text: string, chat: Chat): string[] {
  return mentionsIn(text, chatAgents(chat).map(calledAgent));
}

/** Who will answer the draft: the first agent it mentions, the one it replies to, or the lead. */
export function targetAgent({ text, replyTo }: Draft, chat: Chat): string | undefined {
  const agents = agentMembers(chat);
  const repliedTo = replyTo && findLine(chat.id, replyTo)?.authorId;
  return (
    mentionedAgents(text, chat)[0] ??
    agents.find((id) => id === repliedTo) ??
    leadIdOf(activeMembers(chat)) ??
    agents[0]
  );
}
