import { is } from '../fields/is.ts';
import type { ChatNotes } from '../records/chat-notes.ts';
import { maxNotesLength } from '../records/chat-notes.ts';
import type { KnowledgeItem } from '../records/knowledge.ts';
import { maxWritingReason } from '../written-limits.ts';
import { method } from './method.ts';

export const reasonKinds = ['reason', 'goal', 'exception', 'style'] as const;

export interface HistoryPurge {
  accountId: string;
  label: string;
  /** Whether the engine had anything to delete. */
  purged: boolean;
  /** The account's stored engine sessions that were dropped, so that its next turns start fresh. */
  renewed: number;
  message?: string;
}

const chat = { conversationId: is.id };
const remark = (maxLength: number, multiline = false) =>
  is.text(maxLength, { multiline, allowEmpty: true }).bounded().maybe();

export const noteMethods = {
  'notes.get': method<ChatNotes>().takesOnly("Gives a chat's shared notes.", chat),
  'notes.meta': method<Omit<ChatNotes, 'text'> & { size: number }>().takesOnly(
    "Gives the version and size of a chat's shared notes, without their text.",
    chat,
  ),
  'notes.save': method<ChatNotes>().takesOnly(
    "Replaces a chat's shared notes. The last write wins, whatever its baseVersion, unless it names its onlyOver.",
    {
      ...chat,
      text: is.text(maxNotesLength, { multiline: true, allowEmpty: true }).bounded(),
      baseVersion: is.integer(0).bounded().maybe(),
      /** Refused when the notes have another version by now. */
      onlyOver: is.integer(0).bounded().maybe(),
    },
  ),
  'references.remember': method<KnowledgeItem[]>().takesOnly(
    "Keeps one of the person's own messages as an example of how they write, the reason behind it, or both.",
    {
      messageId: is.id,
      why: remark(maxWritingReason, true),
      whyKind: is.oneOf(reasonKinds).maybe(),
      keepExample: is.boolean.maybe(),
      situation: remark(300),
      audience: remark(120),
    },
  ),
  'privacy.purgeProviderHistory': method<HistoryPurge>().takesOnly(
    "Deletes the session histories of one of the app's own Claude Code accounts.",
    {
      accountId: is.id.unlisted(),
      confirm: is.boolean.maybe(),
    },
  ),
};
