import { OstrelError } from '../../../common/errors.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import { readChatNotes, writeChatNotes } from '../../memory/chat-notes.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

export function getNotes(params: ParamsOf<'notes.get'>, context: RpcContext): ChatNotes {
  const caller = chatCallerOf(context);
  const { conversationId } = params;
  requireNotesReader(caller, conversationId);
  return notesFor(caller, readChatNotes(context.services, conversationId));
}

export const getNotesMeta: Handler<'notes.meta'> = (params, context) => {
  const { text, ...meta } = getNotes(params, context);
  return { ...meta, size: text.length };
};

export const saveNotes: Handler<'notes.save'> = (params, context) => {
  const caller = chatCallerOf(context);
  const { conversationId, text } = params;
  requireNotesReader(caller, conversationId);
  return notesFor(caller, writeChatNotes(context.services, conversationId, text, caller.id));
};

function requireNotesReader(caller: ChatCallerView, conversationId: string): void {
  if (caller.person && !caller.access(conversationId)) {
    throw new OstrelError('forbidden', 'Only people in this chat open its notes.', { details: { conversationId } });
  }
  caller.reads(conversationId);
}

function notesFor(caller: ChatCallerView, notes: ChatNotes): ChatNotes {
  return notes.updatedBy ? { ...notes, updatedBy: caller.view(notes.updatedBy) } : notes;
}
