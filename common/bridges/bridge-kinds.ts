import { isPrivateTelegramChat } from './telegram-forms.ts';

interface BridgeFacts {
  name: string;
  /** Until an account is linked, who writes in this outside chat speaks as the person. */
  isOwnersChat(externalChatId: string): boolean;
}

/** The messengers in which a chat can go on. A program of its own, as for WhatsApp, needs no entry: it is an outside agent. */
export const bridgeKinds = {
  telegram: { name: 'Telegram', isOwnersChat: isPrivateTelegramChat },
} as const satisfies Record<string, BridgeFacts>;

export type BridgeKind = keyof typeof bridgeKinds;

/** A line keeps the kind as a text: it may come from a PC with a later version. */
export function bridgeName(kind = ''): string {
  return Object.hasOwn(bridgeKinds, kind) ? bridgeKinds[kind as BridgeKind].name : 'a linked messenger';
}

/** Of a line whose bridge has not delivered it. The mark (`meta.unsent`) names no bridge. */
export const unsentNotes = { waits: 'not in Telegram yet', refused: 'refused by Telegram' } as const;
