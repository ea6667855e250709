// How a tool finds the chat it acts on, and how it reads and names members.
import { chatTitleFor } from '../../common/chats/chat-title.ts';
import { externalLabel, isExternalId } from '../../common/chats/external-ids.ts';
import { OstrelError } from '../../common/errors.ts';
import { humanId, systemId } from '../../common/ids.ts';
import type { Conversation, Member } from '../../common/records/conversation.ts';
import type { Services } from '../services.ts';
import { colleagueView } from '../visibility/colleague-turn.ts';
import { knownMemberName } from '../visibility/member-names.ts';
import { chatNamed } from './named-chat.ts';

/** What these rules read of a tool call's context. */
interface ChatToolContext {
  services: Services;
  agent: { id: string };
  runId?: string;
  conversationId?: string;
  split?: { parentConversationId?: string };
}

/** No tool posts into these unless it is told to. */
const systemChatKinds: unknown[] = ['todo', 'inbox'];

const noChatText =
  'This run is in no chat. Pass chatId for a chat tool. To write to someone: a <chat> block into my 1:1 with them (chat.direct finds or opens it). Tasks and to-dos need no chat.';

/** For whoever would write or speak here as a guest (`refusedToGuests`). */
export const guestsStandApart =
  'I am a guest here, in no chat and no call, so no answer would reach me. I write to the person from my own company; whoever works here gets a to-do (tasks.add with for).';

export function contextChatId({ conversationId, split }: ChatToolContext): string | undefined {
  return conversationId ?? split?.parentConversationId;
}

/** The given chat, else the run's. */
export function requireToolChat(context: ChatToolContext, given?: string, { mustBeMember = true } = {}): string {
  const { services, agent, runId } = context;
  const chatId = given ? chatNamed(services, { agentId: agent.id, runId }, given) : contextChatId(context);
  if (!chatId) throw new OstrelError('bad_request', noChatText);
  if (!services.chats.get(chatId)) throw new OstrelError('not_found', `Chat ${chatId} not found.`);
  if (mustBeMember && !isChatMember(context, chatId)) {
    const text = `I am not a member of chat ${chatId}. I reach its members in my 1:1 with each of them (chat.direct).`;
    throw new OstrelError('forbidden', text);
  }
  const view = colleagueView(services, runId);
  if (view && view.readsFrom(chatId) === undefined)
    throw new OstrelError('forbidden', `${view.why}. Not chat ${chatId}.`);
  return chatId;
}

/** For tools that also work without a chat. */
export function currentToolChat(context: ChatToolContext, given?: string): string | undefined {
  if (given) return requireToolChat(context, given);
  const chatId = contextChatId(context);
  const chat = chatId ? context.services.chats.get(chatId) : undefined;
  return chat && !systemChatKinds.includes(chat.settings.system) && isChatMember(context, chat.id)
    ? chat.id
    : undefined;
}

export function isChatMember({ services, agent }: ChatToolContext, chatId: string, memberId = agent.id): boolean {
  return services.chats.isMember(chatId, memberId);
}

export function displayNameOf({ services }: ChatToolContext, memberId: string): string {
  if (memberId === systemId) return 'System';
  if (isExternalId(memberId)) return externalLabel(memberId);
  return knownMemberName(services, memberId) ?? (memberId === humanId ? 'Human' : memberId);
}

export function toolChatTitle(context: ChatToolContext, chat: Conversation, members: readonly Member[]): string {
  const present = members.filter(({ leftAt }) => leftAt === undefined);
  return chatTitleFor(chat, present, context.agent.id, (id) => displayNameOf(context, id));
}

export function memberIdList({ members = [] }: { members?: readonly string[] }): string[] {
  return [...new Set(members.map((id) => id.trim()).filter(Boolean))];
}
