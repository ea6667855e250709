import { OstrelError } from '../../../common/errors.ts';
import { type Params, readId, readString } from '../../../common/fields/params.ts';
import { type ChatNotes, maxNotesLength } from '../../../common/records/chat-notes.ts';
import { readChatNotes, writeChatNotes } from '../../memory/chat-notes.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takesOnly } from '../schema.ts';

const everybody = { agent: 'open', person: 'member' } as const;
const takesChat = (description: string) => takesOnly(description, { conversationId: is.id }, ['conversationId']);

const saveParams = takesOnly(
  "Replaces a chat's shared notes. The last write wins, whatever its baseVersion.",
  { conversationId: is.id, text: is.text(maxNotesLength), baseVersion: nullable(is.integer(0)) },
  ['conversationId', 'text'],
);

export function registerNotesRpc(registry: RpcRegistry): void {
  registry.add('notes.get', { ...everybody, params: takesChat("Gives a chat's shared notes.") }, getNotes);

  const metaParams = takesChat("Gives the version and size of a chat's shared notes, without their text.");
  registry.add('notes.meta', { ...everybody, params: metaParams }, (params, context) => {
    const { text, ...meta } = getNotes(params, context);
    return { ...meta, size: text.length };
  });

  registry.add('notes.save', { ...everybody, params: saveParams }, (params, context) => {
    const caller = chatCallerOf(context);
    const chatId = readId(params, 'conversationId');
    const text = readString(params, 'text', { max: maxNotesLength, multiline: true, allowEmpty: true });
    requireNotesReader(caller, chatId);
    return notesFor(caller, writeChatNotes(context.services, chatId, text, caller.id));
  });
}

function getNotes(params: Params, context: RpcContext): ChatNotes {
  const caller = chatCallerOf(context);
  const chatId = readId(params, 'conversationId');
  requireNotesReader(caller, chatId);
  return notesFor(caller, readChatNotes(context.services, chatId));
}

function requireNotesReader(caller: ChatCallerView, conversationId: string): void {
  if (caller.person && !caller.access(conversationId)) {
    throw new OstrelError('forbidden', 'Only people in this chat open its notes.', { details: { conversationId } });
  }
  caller.reads(conversationId);
}

function notesFor(caller: ChatCallerView, notes: ChatNotes): ChatNotes {
  return notes.updatedBy ? { ...notes, updatedBy: caller.view(notes.updatedBy) } : notes;
}
