import { called, flag, maybeNumber, maybeText, number, object, text } from './cells.ts';
import type { ChatNotifications, ChatSettings, ReplyMode } from './conversation.ts';
import { type Field, own, read, type SharedColumn, single, wholeRead } from './shared-column.ts';

/** `holds` and `by` are types alone: nothing of them is in the table that two PCs compare. */
interface Setting<Value, By extends 'people' | 'app'> extends Field {
  holds?: Value;
  by?: By;
}

/** People set it by `chats.update`: `common/methods/chat-settings-field.ts` then asks for its bound. */
function people<Value>(field: Field & { own?: never }): Setting<Value, 'people'> {
  return field;
}

/**
 * Each person sets it for themselves alone: `common/chats/own-in-chat.ts` then asks how it is read. All their devices get it,
 * colleagues only what is also `read`; agents see the owner's.
 */
function each<Value>(field: Field = {}): Setting<Value, 'people'> & { own: true } {
  return { ...own, ...field };
}

/** Only the app sets it, or a method of its own. */
function app<Value>(field: Field): Setting<Value, 'app'> {
  return field;
}

type ByAgent<T> = Record<string, T>;

/** Each setting stands here alone: what it holds, who sets it, and who gets it. */
export const chatSettings = {
  /** The chat belongs to the app: never a sub-chat or a parent, closed to outside agents. */
  system: app<boolean | 'todo' | 'inbox'>(read),
  room: app<boolean>(read),
  /** The chat of calls for the whole team. */
  calls: app<boolean>(single),
  /** Only ever on the company room. */
  defaultRoom: app<boolean>(read),
  hiddenFromList: people<boolean>(single),
  direct: app<boolean>(read),
  /** The two members of a one-to-one chat, in ascending order. */
  directPair: app<[string, string]>({ with: 'direct', member: 'read' }),
  /** One of its two has left; what they said to each other stays closed to a CEO. */
  wasDirect: app<boolean>({ with: 'direct' }),
  /** A chat among colleagues that the owner is not in. */
  peopleChat: app<boolean>(read),
  /**
   * An agent asks the owner here about what came into these mailboxes, by the origin of the turns that their mail begins.
   * Whatever is said here goes on with that mail's work. Set as the chat is made.
   */
  mailboxes: app<{ id: string; name: string }[]>(single),
  /** It goes on in a messenger, where others than the person may read along. The bridge is known to one PC alone. */
  bridged: app<true>(single),
  parentId: each<string>(read),
  namedBy: app<string>(single),
  /** The stored file of the chat's picture. */
  image: people<string>(read),
  /** "auto" is stored as absence; "events" is the earlier word for "mentions". */
  replyModes: app<ByAgent<ReplyMode | 'events'>>(single),
  /** Read it through `chatLevel`. */
  notifications: each<ChatNotifications>(),
  sound: each<boolean>(),
  /** What people added later may read: the lines from their joining on (the default), or all. */
  history: people<'join' | 'full'>(read),
  // The model choice for an agent's next answer; the line that addresses the agent takes it along.
  models: people<ByAgent<string>>(single),
  modelHints: people<ByAgent<string>>({ with: 'models' }),
  efforts: people<ByAgent<string>>({ with: 'models' }),
  temperatures: people<ByAgent<number>>({ with: 'models' }),
  suggestedAt: app<ByAgent<number>>(single),
};

export const chatColumns = {
  id: { kept: text, ...wholeRead },
  title: { kept: called, ...read },
  title_named: { kept: flag, with: 'title', member: 'read' },
  /** That of its first agent as the chat was made. It stays when that agent moves. */
  space_id: { kept: maybeText, ...single },
  created_by: { kept: text, ...wholeRead },
  pinned: { kept: flag, ...own },
  settings: { kept: object<ChatSettings>({}), member: 'read', fields: chatSettings },
  created_at: { kept: number, ...wholeRead },
  updated_at: { kept: number, ...wholeRead },
  archived_at: { kept: maybeNumber, ...own },
} as const satisfies Readonly<Record<string, SharedColumn>>;
