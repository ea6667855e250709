import { runOrNotify } from '../../controls/notices/toasts.ts';
import { getChat, upsertChat } from '../../data/chats/chat-store.ts';
import { allAgentsById } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { chatPanel, newChatRequest } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { openChatDetails } from '../chat-view/details/chat-panel.ts';

interface NewChatSpec {
  title?: string;
  agentIds: string[];
  people?: string[];
}

export function newChatSpec(memberIds: readonly string[], topic = ''): NewChatSpec {
  const agentIds = memberIds.filter((id) => allAgentsById.value.has(id));
  const people = memberIds.filter((id) => !agentIds.includes(id));
  return { title: topic.trim() || undefined, agentIds, people: people.length > 0 ? people : undefined };
}

/** Makes the chat and opens it. With one person alone and no topic, it is their one-to-one chat. */
export async function createChat(spec: NewChatSpec): Promise<boolean> {
  const [person, ...others] = spec.people ?? [];
  if (person && others.length + spec.agentIds.length === 0 && !spec.title && canCall('chats.direct')) {
    const chatId = await directChatWith(person);
    if (chatId) goTo.chat(chatId);
    return chatId !== undefined;
  }
  const chat = await runOrNotify(() => rpc.call('chats.create', spec), 'Chat could not be created');
  if (!chat) return false;
  await getChat(chat.id).catch(() => {});
  goTo.chat(chat.id);
  chatPanel.value = null;
  return true;
}

/** Opens the one-to-one chat with an agent, or offers a new chat to who may not. */
export async function messageAgent(memberId: string): Promise<void> {
  if (!canCall('chats.direct')) {
    newChatRequest.value = { agentIds: [memberId] };
    return;
  }
  const chatId = await directChatWith(memberId);
  if (chatId) goTo.chat(chatId);
}

/** Leads to the place where the agent's one-to-one chat is connected. */
export async function connectTelegram(memberId: string): Promise<void> {
  const chatId = await directChatWith(memberId);
  if (chatId) openChatDetails(chatId);
}

async function directChatWith(memberId: string): Promise<string | undefined> {
  const chat = await runOrNotify(() => rpc.call('chats.direct', { memberId }), 'Could not open the chat');
  return chat && upsertChat(chat).id;
}
