// An agent's waiting wakes with the same key become one.

export function chatCoalesceKey(chatId: string): string {
  return `chat:${chatId}`;
}

/** Of all that a call gives its agents to do. It stays the same on every PC: what is stopped in the call is found by it. */
export function callWakeKey(callId: string): string {
  return `call:${callId}`;
}

export function callOfWake(key = ''): string | undefined {
  return /^call:(.+)$/.exec(key)?.[1];
}

export function unansweredKey(chatId: string): string {
  return `unanswered:${chatId}`;
}

export function quietKey(chatId: string): string {
  return `quiet:${chatId}`;
}
