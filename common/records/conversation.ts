import { eachField, numberOrUndefined, type Row } from '../columns.ts';
import { chatColumns, type chatSettings } from './chat-columns.ts';
import type { Message } from './message.ts';
import { type RecordOf, RowForm } from './record-of.ts';

export const chatNotificationLevels = ['default', 'all', 'mentions', 'off'] as const;
export type ChatNotifications = (typeof chatNotificationLevels)[number];

export const replyModes = ['auto', 'mentions', 'all'] as const;
export type ReplyMode = (typeof replyModes)[number];

type Settings = typeof chatSettings;
export type ChatSettings = { [Name in keyof Settings]?: NonNullable<Settings[Name]['holds']> };

/** When somebody was in a chat. */
export type Stay = [joinedAt: number, leftAt: number];

/** What was said in a chat in these times, in their order, is all that its reader may know of. */
export type ReadTimes = readonly Stay[] | 'all';

export interface Conversation extends RecordOf<typeof chatColumns> {
  lastMessageAt?: number;
  /** The place of the last line, which is no count: silent lines have one too, and deleted ones had. */
  lastSeq: number;
}

export type MemberKind = 'human' | 'agent' | 'external';

export interface Member {
  conversationId: string;
  memberId: string;
  kind: MemberKind;
  role: 'owner' | 'lead' | 'member';
  /**
   * What stands behind it is new to them, but for what people have read on another PC, where it stood before the rest. It
   * doesn't say what they saw: people who are added later begin with all as read, and the owner may read along without being
   * a member.
   */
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
  return eachField({
    conversationId: String(row.conversation_id),
    memberId: String(row.member_id),
    kind: row.kind as MemberKind,
    role: row.role as Member['role'],
    readSeq: Number(row.read_seq ?? 0),
    joinedAt: Number(row.joined_at),
    leftAt: numberOrUndefined(row.left_at),
  });
}
