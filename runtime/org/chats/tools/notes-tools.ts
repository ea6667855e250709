import { is } from '../../../../common/fields/is.ts';
import { isPersonId } from '../../../../common/ids.ts';
import { type ChatNotes, maxNotesLength } from '../../../../common/records/chat-notes.ts';
import { contextChatId, displayNameOf, requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { textChanges, withChanges } from '../../../tools/text-changes.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { isOutsider } from '../../../visibility/colleague-ids.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { changeChatNotes, chatNotes } from '../chat-notes.ts';
import { chatIdField } from './chat-fields.ts';

export const readNotesTool = defineTool({
  name: 'chat.notes.read',
  description: "Reads a chat's shared notes, a Markdown document every member edits.",
  fields: { chatId: chatIdField },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ chatId }, context) => reversibleEffect('Read chat notes', chatId ?? contextChatId(context)),
  async run({ chatId: given }, context) {
    const chatId = requireToolChat(context, given);
    const notes = await chatNotes(context.services, chatId);
    if (notes.version === 0) return `Notes of chat ${chatId}: empty. Add to them with chat.notes.write.`;
    return notesText(context, notes);
  },
});

export const writeNotesTool = defineTool({
  name: 'chat.notes.write',
  description: "Adds to a chat's shared notes, or changes words in them. No older text is kept.",
  fields: {
    chatId: chatIdField,
    text: is.text(maxNotesLength).maybe().about('Added at the end.'),
    changes: textChanges.maybe().about('Changes in what stands there.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedNow({ services, runId }, { text = '', changes = [] }) {
    if (changes.length === 0) return text.trim() ? undefined : 'Nothing to add: the text is empty.';
    const view = colleagueView(services, runId);
    // No older text is kept, and what they say there would pass for the members' own.
    const isOutsiders = view?.people.some(isOutsider);
    return isOutsiders ? `${view?.why}. I add to these notes (text), and replace nothing.` : undefined;
  },
  reaches: ({ chatId }, context) => ({ chats: [requireToolChat(context, chatId)] }),
  describe({ chatId: given, changes }, context) {
    const chatId = given ?? contextChatId(context);
    return reversibleEffect(`${changes ? 'Change' : 'Add to'} the notes of chat ${chatId ?? '?'}`, chatId);
  },
  async run({ chatId: given, text, changes = [] }, context) {
    const { services, agent, runId } = context;
    const chatId = requireToolChat(context, given);
    const view = colleagueView(services, runId);
    const added = text && view?.people.some(isOutsider) ? `From ${view.names}:\n${text}` : text;
    const all = added ? [...changes, { new: added }] : changes;
    const { version } = await changeChatNotes(services, {
      conversationId: chatId,
      by: view?.people.find(isPersonId) ?? agent.id,
      readsMasked: true,
      text: (present) => `${withChanges(services, present, all, 'the text of the notes').trimEnd()}\n`,
    });
    return { ok: true, chatId, version };
  },
});

function notesText(context: ToolContext, { conversationId, text, version, updatedAt, updatedBy }: ChatNotes): string {
  const at = updatedAt ? new Date(updatedAt).toISOString() : '?';
  const by = writerName(context, updatedBy);
  return `Notes of chat ${conversationId} · version ${version} · last changed by ${by} at ${at}.\n\n${text}`;
}

function writerName(context: ToolContext, id: string | undefined): string {
  if (!id) return 'someone';
  return isPersonId(id) ? memberDisplayName(context.services, id) : displayNameOf(context, id);
}
