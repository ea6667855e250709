import { dropUndefined } from '../../../../common/columns.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import type { Message } from '../../../../common/records/message.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { whyQuestionStays } from '../../../tasks/asks/answered-question.ts';
import { titleAndId } from '../../../tasks/work/texts.ts';
import { contextChatId, requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { ToolEffect } from '../../../tools/tool-effect.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { chatIdField, maxLineChars } from './chat-fields.ts';
import { messageAt } from './find-message.ts';

const pickFields = {
  chatId: chatIdField,
  seq: is.integer(1).maybe().about("The message's number as chat.read shows it, or messageId."),
  messageId: filledText(100).maybe(),
};

type MessagePick = ReadOf<typeof pickFields>;

export const editMessageTool = defineTool({
  name: 'chat.edit',
  description: 'Changes the text of one of my own messages; the chat marks it edited.',
  fields: { ...pickFields, text: filledText(maxLineChars) },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedNow(context, { text, ...pick }) {
    const line = pickOwnMessage(context, pick);
    if (line.kind === 'status') return 'Only my own text messages can be edited.';
    return whyQuestionStays(context.services, line, text);
  },
  reaches: (pick, context) => ({ chats: [pickOwnMessage(context, pick).conversationId] }),
  describe: (pick, context) => pickEffect('Edit', pick, context),
  run({ text, ...pick }, context) {
    const { id, seq, conversationId } = pickOwnMessage(context, pick);
    context.services.chats.edit(id, text, context.agent.id);
    return { ok: true, messageId: id, seq, chatId: conversationId };
  },
});

export const deleteMessageTool = defineTool({
  name: 'chat.delete',
  description: 'Deletes one of my own messages or work updates.',
  fields: pickFields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: (pick, context) => ({ chats: [pickOwnMessage(context, pick).conversationId] }),
  describe: (pick, context) => pickEffect('Delete', pick, context),
  run(pick, context) {
    const { id, seq, conversationId } = pickOwnMessage(context, pick);
    context.services.chats.removeMessage(id, context.agent.id);
    return dropUndefined({ ok: true, deleted: id, seq, chatId: conversationId, note: stillAsked(context, id) });
  },
});

/** Whoever takes a question out of the chat may take it for withdrawn. */
function stillAsked({ services }: ToolContext, messageId: string): string | undefined {
  const asked = services.tasks.repo.personTodosOfLine(messageId).filter(isOpenTask);
  if (asked.length === 0) return undefined;
  return `Still on their list: ${asked.map((todo) => titleAndId(todo, 80)).join(', ')}. If I need no answer any more, I drop that with tasks.update.`;
}

function pickEffect(verb: string, { chatId, seq, messageId }: MessagePick, context: ToolContext): ToolEffect {
  return reversibleEffect(`${verb} message ${messageId ?? `#${seq ?? '?'}`}`, chatId ?? contextChatId(context));
}

function pickOwnMessage(context: ToolContext, pick: MessagePick): Message {
  const message = namedMessage(context, pick) ?? throwBadRequest('No such message.');
  const { authorId, state, kind, meta } = message;
  if (authorId !== context.agent.id) throwBadRequest('Only my own messages can be changed.');
  if (state === 'streaming') throwBadRequest('This message is still being written.');
  const view = colleagueView(context.services, context.runId);
  // Whoever has yet to read it would take their words for those of whom it was written for.
  if (view && !view.people.every((id) => meta.behind?.includes(id)))
    throwBadRequest(
      `${view.why}. I did not write this message for them: it stays, and I say what changed in a new one.`,
    );
  if (kind === 'text') return message;
  if (kind !== 'status') throwBadRequest('Only my own text messages and status lines can be changed.');
  const isWorkUpdate = meta.status?.type === 'note' && meta.status.details?.by === 'agent';
  return isWorkUpdate ? message : throwBadRequest('This line records what happened in the chat: it stays.');
}

function namedMessage(context: ToolContext, { chatId, seq, messageId }: MessagePick): Message | undefined {
  if (messageId) {
    const message = context.services.chats.message(messageId);
    if (message) requireToolChat(context, message.conversationId);
    return message;
  }
  if (seq === undefined) throwBadRequest('Name the message: seq (as chat.read shows it) or messageId.');
  return messageAt(context.services, requireToolChat(context, chatId), seq);
}
