import { humanId } from '../ids.ts';
import type { ChatSettings } from '../records/conversation.ts';

/** What everybody has for themselves in a chat, on all their devices. */
export interface OwnInChat extends Pick<ChatSettings, 'notifications' | 'sound'> {
  pinned?: boolean;
  /** Off their list. Without it they see the chat where the owner has it: in the archive, or under another chat. */
  archivedAt?: number;
  /** Null: on top. */
  parentId?: string | null;
  /** When a member chose this on a PC of their own. */
  at?: number;
}

/**
 * Under this name a chat's settings hold it for anybody but the owner, whose stand in the chat itself. It is a part of its own,
 * so that no two people's changes meet.
 */
export function ownSetting(personId: string): `own:${string}` {
  return `own:${personId}`;
}

/** What a page or an agent may see of a chat's settings: who has muted or pinned it is theirs to know. */
export function withoutOwn(settings: ChatSettings): ChatSettings {
  return Object.fromEntries(Object.entries(settings).filter(([name]) => !name.startsWith(ownSetting(''))));
}

/** On their own PC, a member is the one who is called "human". */
export function ownInChat(settings: ChatSettings, personId: string): OwnInChat {
  if (personId === humanId) return settings;
  return (settings as Record<string, OwnInChat | undefined>)[ownSetting(personId)] ?? {};
}

/** The chat that this one stands under, for that person. An agent sees it where the owner does. */
export function parentFor(settings: ChatSettings, personId: string): string | undefined {
  const { parentId = settings.parentId } = ownInChat(settings, personId);
  return parentId ?? undefined;
}

/** Of all but the owner. */
export function everyOwnIn(settings: ChatSettings): { personId: string; own: OwnInChat }[] {
  const prefix = ownSetting('');
  return Object.entries(settings).flatMap(([name, own]) =>
    name.startsWith(prefix) ? { personId: name.slice(prefix.length), own: own as OwnInChat } : [],
  );
}

/** To be laid over the chat's settings. */
export function ownInChatPatch(personId: string, own: OwnInChat): ChatSettings {
  const isUsual = Object.values(own).every((value) => value === undefined);
  return { [ownSetting(personId)]: isUsual ? undefined : own } as ChatSettings;
}
