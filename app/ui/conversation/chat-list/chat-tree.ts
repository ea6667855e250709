import type { Agent } from '../../../../common/records/agent.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { directPartnerAgent } from '../../data/chats/chat-members.ts';
import { byId } from '../../data/record-lists.ts';

type AgentsById = ReadonlyMap<string, Pick<Agent, 'managerId'>>;

interface ChatNode {
  chat: ChatSummary;
  children: ChatSummary[];
}

/**
 * Two levels, in the order given, up to so many top rows. A chat whose parent is missing here, or is a child itself,
 * stays a top row.
 */
export function buildChatTree(chats: readonly ChatSummary[], agents: AgentsById, limit = chats.length): ChatNode[] {
  // Most chats of a long list can have no parent, and are only passed over.
  const movable = chats.filter(({ settings }) => settings.parentId || settings.direct);
  const directChats = new Map(movable.toReversed().map((chat) => [directPartnerAgent(chat, agents), chat.id]));
  const parentIds = new Map(movable.map((chat) => [chat, treeParentOf(chat, agents, directChats)]));
  const named = new Set(parentIds.values());
  const parents = byId(chats.filter(({ id }) => named.has(id)));
  const listedParent = (chat: ChatSummary) => parents.get(parentIds.get(chat) ?? '');
  const parentOf = (chat: ChatSummary) => {
    const parent = listedParent(chat);
    return (parent && !parent.settings.parentId && listedParent(parent)) || parent;
  };
  const placeOf = (chat: ChatSummary) => {
    const parent = parentOf(chat);
    return parent && !parentOf(parent) ? parent : undefined;
  };
  const nodes = new Map<ChatSummary | undefined, ChatNode>();
  for (const chat of chats) {
    if (nodes.size === limit) break;
    if (!placeOf(chat)) nodes.set(chat, { chat, children: [] });
  }
  for (const chat of movable) nodes.get(placeOf(chat))?.children.push(chat);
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
