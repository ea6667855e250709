import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import { changeChatNotes, chatNotes } from '../../org/chats/chat-notes.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

export const getNotes: Handler<'notes.get'> = async ({ conversationId }, context) => {
  const caller = notesReader(chatCallerOf(context), conversationId);
  return asSeenBy(caller, await chatNotes(context.services, conversationId));
};

export const getNotesMeta: Handler<'notes.meta'> = async (params, context) => {
  const { text, ...meta } = await getNotes(params, context);
  return { ...meta, size: text.length };
};

export const saveNotes: Handler<'notes.save'> = async ({ conversationId, text, onlyOver }, context) => {
  const caller = notesReader(chatCallerOf(context), conversationId);
  const change = { conversationId, by: caller.id, readsMasked: !isHumanId(caller.id), text, onlyOver };
  return asSeenBy(caller, await changeChatNotes(context.services, change));
};

function notesReader(caller: ChatCallerView, conversationId: string): ChatCallerView {
  if (caller.colleague && !caller.access(conversationId)) {
    throw new OstrelError('forbidden', 'Only people in this chat open its notes.', { details: { conversationId } });
  }
  caller.reads(conversationId);
  return caller;
}

function asSeenBy(caller: ChatCallerView, notes: ChatNotes): ChatNotes {
  const { conversationId, text, version, updatedAt, updatedBy } = notes;
  const by = updatedBy && caller.view(updatedBy);
  const view = { conversationId, text, version, updatedAt, updatedBy: by } satisfies EachField<ChatNotes>;
  return dropUndefined<ChatNotes>(view);
}
