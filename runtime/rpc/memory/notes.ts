import { OstrelError } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { readChatNotes, writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { companyNotes, type NotesRequest } from '../../sync/members/company-notes.ts';
import { keepValues } from '../../tools/pipeline/keep-values.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

export async function getNotes({ conversationId }: ParamsOf<'notes.get'>, context: RpcContext): Promise<ChatNotes> {
  return notesOf(context, { conversationId });
}

export const getNotesMeta: Handler<'notes.meta'> = async (params, context) => {
  const { text, ...meta } = await getNotes(params, context);
  return { ...meta, size: text.length };
};

export const saveNotes: Handler<'notes.save'> = ({ conversationId, text, onlyOver }, context) =>
  notesOf(context, { conversationId, text, onlyOver });

function notesOf(context: RpcContext, request: NotesRequest): ChatNotes | Promise<ChatNotes> {
  const caller = chatCallerOf(context);
  requireNotesReader(caller, request.conversationId);
  return companyNotes(context.services, request) ?? notesAs(caller, context.services, request);
}

/** The notes that this PC keeps. */
export function notesAs(caller: ChatCallerView, services: Services, request: NotesRequest): ChatNotes {
  const { conversationId, text, onlyOver } = request;
  requireNotesReader(caller, conversationId);
  let notes = readChatNotes(services, conversationId);
  if (text !== undefined) {
    if (onlyOver !== undefined && onlyOver !== notes.version)
      throw new OstrelError('conflict', 'The notes have changed meanwhile.', { details: { conversationId } });
    const kept = isHumanId(caller.id) ? text : keepValues(services, notes.text, text, 'these notes').text;
    notes = writeChatNotes(services, conversationId, kept, caller.id);
  }
  return notes.updatedBy ? { ...notes, updatedBy: caller.view(notes.updatedBy) } : notes;
}

function requireNotesReader(caller: ChatCallerView, conversationId: string): void {
  if (caller.colleague && !caller.access(conversationId)) {
    throw new OstrelError('forbidden', 'Only people in this chat open its notes.', { details: { conversationId } });
  }
  caller.reads(conversationId);
}
