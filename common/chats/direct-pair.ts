import type { ChatSettings, Member } from '../records/conversation.ts';

export function isDirectChat(chat: { settings: ChatSettings }): boolean {
  return chat.settings.direct === true;
}

export function orderedPair(a: string, b: string): [string, string] {
  return a < b ? [a, b] : [b, a];
}

/** Chats of earlier versions have no stored pair: theirs is their two members. */
export function directPairOf(settings: ChatSettings, members: readonly Member[]): [string, string] | undefined {
  if (settings.direct !== true) return undefined;
  if (settings.directPair?.length === 2) return settings.directPair;
  const [a, b, third] = members;
  return a && b && !third ? orderedPair(a.memberId, b.memberId) : undefined;
}
