import { computed } from '@preact/signals';
import { chatGroup, isRecentChat, sortChats } from '../../../../common/chats/chat-list-rules.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatList, chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { hasContent } from '../../data/drafts/draft.ts';
import { draftOf } from '../../data/drafts/drafts.ts';
import { liveRuns } from '../../data/organisation.ts';
import { askingChats } from '../../foundation/page-signals.ts';

type ChatSections = Record<'recent' | 'older' | 'team' | 'archived', Chat[]>;

/** The order of the last change. One chat moves at a time, so sorting from here is a single pass. */
let lastOrder: readonly Chat[] = [];

export const orderedChats = computed(() => {
  const all = chatList.value;
  const kept = lastOrder.map(({ id }) => chatsById.peek(id)).filter((chat) => chat !== undefined);
  lastOrder = sortChats(kept.length === all.length ? kept : all, chatTitle);
  return lastOrder;
});

/** As one text: a turn's progress then leaves the list alone. */
const busyChatIds = computed(() => {
  const drafted = chatList.value.flatMap(({ id, task }) => (!task && hasContent(draftOf(id)) ? id : []));
  return [...liveRuns.value.flatMap(({ chats = [] }) => chats), ...askingChats.value, ...drafted].join('\n');
});
/** The chats with a running turn, and those in which a question or an unsent line waits for the person. */
export const busyChats = computed(() => new Set(busyChatIds.value.split('\n')));

export function chatSections(chats: readonly Chat[], now: number): ChatSections {
  const sections: ChatSections = { recent: [], older: [], team: [], archived: [] };
  for (const chat of chats) {
    const group = chatGroup(chat);
    if (group === 'main')
      sections[isRecentChat(chat, now, busyChats.value.has(chat.id)) ? 'recent' : 'older'].push(chat);
    else if (group) sections[group].push(chat);
  }
  return sections;
}
