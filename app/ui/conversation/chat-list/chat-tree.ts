import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { directPartnerAgent } from '../../data/chats/chat-members.ts';
import { byId } from '../../data/record-lists.ts';
import type { AgentsById } from './chat-groups.ts';

export interface ChatNode {
  chat: ChatSummary;
  children: ChatSummary[];
}

/** Two levels, in the order given. A chat whose parent is missing here, or is a child itself, stays a top row. */
export function buildChatTree(chats: readonly ChatSummary[], agents: AgentsById): ChatNode[] {
  const listed = byId(chats);
  const directChats = new Map(chats.toReversed().map((chat) => [directPartnerAgent(chat, agents), chat.id]));
  const listedParent = (chat: ChatSummary) => listed.get(treeParentOf(chat, agents, directChats) ?? '');
  const parentOf = (chat: ChatSummary) => {
    const parent = listedParent(chat);
    return (parent && !parent.settings.parentId && listedParent(parent)) || parent;
  };

  const nodes = new Map(chats.map((chat): [string, ChatNode] => [chat.id, { chat, children: [] }]));
  for (const chat of chats) {
    const parent = parentOf(chat);
    if (!parent || parentOf(parent)) continue;
    nodes.get(parent.id)?.children.push(chat);
    nodes.delete(chat.id);
  }
  return [...nodes.values()];
}

/** The chat it was put under; for the chat with an agent, the chat with its highest manager that has one. */
function treeParentOf(
  chat: ChatSummary,
  agents: AgentsById,
  directChats: ReadonlyMap<string | undefined, string>,
): string | undefined {
  if (chat.settings.parentId) return chat.settings.parentId;
  const agentId = directPartnerAgent(chat, agents);
  const seen = new Set([agentId]);
  let parentId: string | undefined;
  for (let id = agents.get(agentId ?? '')?.managerId; id && !seen.has(id); id = agents.get(id)?.managerId) {
    seen.add(id);
    parentId = directChats.get(id) ?? parentId;
  }
  return parentId;
}
