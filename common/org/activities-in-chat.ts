/** The running turns that work in a chat, the oldest first. */
export function activitiesInChat<Entry extends { chats?: readonly string[]; startedAt: number }>(
  entries: readonly Entry[],
  chatId: string,
): Entry[] {
  return entries.filter(({ chats }) => chats?.includes(chatId)).sort((a, b) => a.startedAt - b.startedAt);
}
