import { OstrelError } from '../../../common/errors.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import { readChatNotes, writeChatNotes } from '../../memory/chat-notes.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { companyPcOf } from '../../sync/members/company-chats.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

/** With a text, it replaces the notes. */
interface NotesRequest {
  conversationId: string;
  text?: string;
}

export async function getNotes({ conversationId }: ParamsOf<'notes.get'>, context: RpcContext): Promise<ChatNotes> {
  const caller = chatCallerOf(context);
  return (
    companyNotes(caller, context.services, { conversationId }) ?? notesAs(caller, context.services, { conversationId })
  );
}

export const getNotesMeta: Handler<'notes.meta'> = async (params, context) => {
  const { text, ...meta } = await getNotes(params, context);
  return { ...meta, size: text.length };
};

export const saveNotes: Handler<'notes.save'> = (params, context) => {
  const { conversationId, text } = params;
  const caller = chatCallerOf(context);
  const change = { conversationId, text };
  return companyNotes(caller, context.services, change) ?? notesAs(caller, context.services, change);
};

/** The notes that this PC keeps. */
export function notesAs(caller: ChatCallerView, services: Services, { conversationId, text }: NotesRequest): ChatNotes {
  requireNotesReader(caller, conversationId);
  const notes =
    text === undefined
      ? readChatNotes(services, conversationId)
      : writeChatNotes(services, conversationId, text, caller.id);
  return notes.updatedBy ? { ...notes, updatedBy: caller.view(notes.updatedBy) } : notes;
}

/** From a member's own PC: the notes of a chat of the company are there, where everybody else reads them. */
function companyNotes(
  caller: ChatCallerView,
  services: Services,
  request: NotesRequest,
): Promise<ChatNotes> | undefined {
  const companyPc = companyPcOf(services, request.conversationId);
  if (!companyPc) return undefined;
  requireNotesReader(caller, request.conversationId);
  const method = request.text === undefined ? 'notes.get' : 'notes.save';
  return services.devices.call(companyPc, method, { ...request }) as Promise<ChatNotes>;
}

function requireNotesReader(caller: ChatCallerView, conversationId: string): void {
  if (caller.person && !caller.access(conversationId)) {
    throw new OstrelError('forbidden', 'Only people in this chat open its notes.', { details: { conversationId } });
  }
  caller.reads(conversationId);
}
