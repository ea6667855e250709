import { dropUndefined, numberOrUndefined, type Row } from '../columns.ts';
import { chatColumns } from './chat-columns.ts';
import type { Message } from './message.ts';
import { type RecordOf, RowForm } from './record-of.ts';

export const chatNotificationLevels = ['default', 'all', 'mentions', 'off'] as const;
export type ChatNotifications = (typeof chatNotificationLevels)[number];

export const replyModes = ['auto', 'mentions', 'all'] as const;
export type ReplyMode = (typeof replyModes)[number];

type ByAgent<T> = Record<string, T>;

/** What pages may set of it stands in `common/methods/chat-settings-field.ts`. */
export interface ChatSettings {
  /** The chat belongs to the app: never a sub-chat or a parent, closed to outside agents. */
  system?: boolean | 'todo' | 'inbox';
  room?: boolean;
  /** The chat of calls for the whole team. */
  calls?: boolean;
  /** Only ever on the company room. */
  defaultRoom?: boolean;
  hiddenFromList?: boolean;
  direct?: boolean;
  /** The two members of a one-to-one chat, in ascending order. */
  directPair?: [string, string];
  /** One of its two has left; what they said to each other stays closed to a CEO. */
  wasDirect?: boolean;
  /** A chat among colleagues that the owner is not in. */
  peopleChat?: boolean;
  /**
   * An agent asks the owner here about what came into these mailboxes, by the origin of the turns that their mail begins.
   * Whatever is said here goes on with that mail's work. Only the app sets it, as it makes the chat.
   */
  mailboxes?: { id: string; name: string }[];
  /** People outside the app read along through a chat bridge, which is known to one PC alone. */
  bridged?: true;
  parentId?: string;
  namedBy?: string;
  /** The stored file of the chat's picture. */
  image?: string;
  /** "auto" is stored as absence; "events" is the earlier word for "mentions". */
  replyModes?: ByAgent<ReplyMode | 'events'>;
  /** Read it through `chatLevel`. */
  notifications?: ChatNotifications;
  sound?: boolean;
  /** What people added later may read: the lines from their joining on (the default), or all. */
  history?: 'join' | 'full';
  // The model choice for an agent's next answer; the line that addresses the agent takes it along.
  models?: ByAgent<string>;
  modelHints?: ByAgent<string>;
  efforts?: ByAgent<string>;
  temperatures?: ByAgent<number>;
  suggestedAt?: ByAgent<number>;
}

/** In a chat, before somebody left it. */
export type Stay = [joinedAt: number, leftAt: number];

export interface Conversation extends RecordOf<typeof chatColumns> {
  lastMessageAt?: number;
  lastSeq: number;
}

export type MemberKind = 'human' | 'agent' | 'external';

export interface Member {
  conversationId: string;
  memberId: string;
  kind: MemberKind;
  role: 'owner' | 'lead' | 'member';
  readSeq: number;
  joinedAt: number;
  leftAt?: number;
}

/** A chat as the list shows it and `conversation.upserted` carries it. */
export interface ChatSummary extends Conversation {
  members: Member[];
  unread: number;
  importantUnread?: number;
  openTasks: number;
  last?: Message;
  /** The chat is a task's room. */
  task?: true;
  /** On a member's PC: a chat of the company that the person works for, which is only a view here. */
  ofCompany?: true;
  /** On a partner's page: a one-to-one chat of two others, which is there to be read. */
  ofOthers?: true;
  /** Of all who were in it, one is left. */
  deserted?: true;
  draft?: string;
}

/** Between a chat and its row, but for what each PC knows of its lines. */
export const chatForm = new RowForm(chatColumns);

export function conversationFromRow(row: Row): Conversation {
  return chatForm.read(row, {
    lastMessageAt: numberOrUndefined(row.last_message_at),
    lastSeq: Number(row.last_seq ?? 0),
  });
}

export function memberFromRow(row: Row): Member {
  return dropUndefined({
    conversationId: String(row.conversation_id),
    memberId: String(row.member_id),
    kind: row.kind as MemberKind,
    role: row.role as Member['role'],
    readSeq: Number(row.read_seq ?? 0),
    joinedAt: Number(row.joined_at),
    leftAt: numberOrUndefined(row.left_at),
  });
}
