// An agent's waiting wakes with the same key become one.

export function chatCoalesceKey(chatId: string): string {
  return `chat:${chatId}`;
}

/** Lines beyond these are not known by their ids. */
const orderLines = 50;

/**
 * Of what a call gives an agent to do, with the ids of the lines in which that was asked for. It is the same on every PC:
 * what is stopped in the call is found by it, and what two PCs give is known for one thing.
 */
export function callWakeKey(callId: string, lines: readonly string[] = []): string {
  return [`call:${callId}`, ...lines.slice(-orderLines)].join(' ');
}

export function callOfWake(key = ''): { id: string; lines: string[] } | undefined {
  const [, id, lines = ''] = /^call:(\S+)(.*)$/.exec(key) ?? [];
  return id === undefined ? undefined : { id, lines: lines.split(' ').filter(Boolean) };
}

export function unansweredKey(chatId: string): string {
  return `unanswered:${chatId}`;
}

export function quietKey(chatId: string): string {
  return `quiet:${chatId}`;
}
