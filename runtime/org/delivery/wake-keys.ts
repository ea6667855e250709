// An agent's waiting wakes with the same key become one.

export function chatCoalesceKey(chatId: string): string {
  return `chat:${chatId}`;
}

export function unansweredKey(chatId: string): string {
  return `unanswered:${chatId}`;
}

export function quietKey(chatId: string): string {
  return `quiet:${chatId}`;
}
