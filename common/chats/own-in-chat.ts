import { humanId } from '../ids.ts';
import type { JsonObject } from '../json.ts';
import type { chatSettings } from '../records/chat-columns.ts';
import { type ChatSettings, chatNotificationLevels } from '../records/conversation.ts';

type Settings = typeof chatSettings;
type Own = { [Name in keyof Settings]: Settings[Name] extends { own: true } ? Name : never }[keyof Settings];
/** Where a chat stands in somebody's list is no such choice: `setChatParent` sees to it. */
type OwnChoice = Exclude<Own, 'parentId'>;

/** Each of them, also what is not set. */
export type OwnChoices = { [Name in OwnChoice]: ChatSettings[Name] | undefined };

/** The settings of a chat that each person chooses for themselves, with how what another PC says of them is read. */
const readers: { [Name in OwnChoice]: (value: unknown) => ChatSettings[Name] } = {
  notifications: (value) => chatNotificationLevels.find((level) => level === value),
  sound: (value) => (typeof value === 'boolean' ? value : undefined),
};

export const ownChoiceNames = Object.keys(readers) as OwnChoice[];

export function ownChoices(settings: Partial<OwnChoices>): OwnChoices {
  return Object.fromEntries(ownChoiceNames.map((name) => [name, settings[name]])) as OwnChoices;
}

export function readOwnChoices(sent: JsonObject): OwnChoices {
  return Object.fromEntries(ownChoiceNames.map((name) => [name, readers[name](sent[name])])) as OwnChoices;
}

export function withoutOwnChoices(settings: ChatSettings): ChatSettings {
  return Object.fromEntries(Object.entries(settings).filter(([name]) => !Object.hasOwn(readers, name)));
}

/** What everybody has for themselves in a chat, on all their devices. */
export interface OwnInChat extends Partial<OwnChoices> {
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
