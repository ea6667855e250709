import type { ChatSettings, Member } from '../records/conversation.ts';

/** Between two alone: it gets no more members, and nobody else reads it. An agent and its owner have one for each mailbox, too. */
export function isDirectChat({ settings }: { settings: ChatSettings }): boolean {
  return settings.direct === true || settings.mailboxes !== undefined;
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
