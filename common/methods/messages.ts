import { priorities } from '../chats/line-levels.ts';
import { maxAttachments, maxBodyLength } from '../chats/line-limits.ts';
import type { SentMessage } from '../chats/method-answers.ts';
import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { effortLevels } from '../models/effort-levels.ts';
import type { Message } from '../records/message.ts';
import type { ShownSchedule } from '../records/schedule.ts';
import {
  attachmentsField,
  bodyField,
  isModelChoice,
  pastedField,
  scheduledLevelField,
  scheduleSpecField,
} from './line-fields.ts';
import { method, reading } from './method.ts';

const modelField = is.field({ type: 'string', maxLength: 200 }, ({ model }) =>
  isModelChoice(model) ? model : rejectParam('model', 'a model id or auto'),
);

const writtenBody = is.lines(maxBodyLength);

export const messageMethods = {
  'messages.list': reading<Message[]>().takes(
    "Gives a page of a chat's lines, oldest first: the newest ones, those before a line, or the first ones after it.",
    {
      conversationId: is.id,
      beforeSeq: is.integer(0).bounded().maybe(),
      before: is.id.maybe(),
      afterSeq: is.integer(0).bounded().maybe(),
      limit: is.integer(1, 200).bounded().maybe(),
    },
  ),
  'messages.send': method<SentMessage>().takesOnly(
    'Posts a line into a chat. Sent again with the same clientId, it gives the stored line and posts nothing.',
    {
      conversationId: is.id,
      body: bodyField.bounded().unlisted('maybe'),
      attachments: attachmentsField.schema({ maxItems: maxAttachments }),
      mentions: is.memberIds(50).bounded().maybe(),
      priority: is.oneOf(priorities).maybe(),
      silent: is.boolean.maybe(),
      replyTo: is.id.maybe(),
      model: modelField.maybe(),
      effort: is.oneOf([...effortLevels, 'auto']).maybe(),
      pin: is.boolean.maybe(),
      clientId: is.text(100).bounded().maybe(),
      speech: is.anything<object | null>().schema({ type: ['object', 'null'] }),
      secrets: is.anything<readonly string[]>(),
      ultra: is.boolean.maybe(),
      marks: is.anything(),
      via: is.oneOf(['phone']).maybe(),
    },
  ),
  'messages.edit': method<Message>().takes("Changes the text of one's own line.", {
    id: is.id,
    body: writtenBody.bounded(),
    pasted: pastedField,
  }),
  'messages.delete': method().takes('Deletes a line.', { id: is.id }),
  'messages.stop': method().takes(
    'Stops the agents that work in a chat, or one of them, and answers once they have stopped.',
    {
      conversationId: is.id,
      agentId: is.agentId.maybe(),
    },
  ),
  'messages.retry': method().takes(
    'Asks an agent to try a failed or stopped answer again, by another model if the person names one.',
    { messageId: is.id, model: modelField.maybe() },
  ),
  'messages.schedule': method<ShownSchedule>().takesOnly('Schedules a line of the caller, once or repeating.', {
    conversationId: is.id.unlisted(),
    body: writtenBody.words().unlisted(),
    spec: scheduleSpecField.schema({ type: 'object' }),
    mentions: is.ids(50).bounded().maybe(),
    priority: scheduledLevelField,
    ultra: is.boolean.maybe(),
    pasted: pastedField,
  }),
};
