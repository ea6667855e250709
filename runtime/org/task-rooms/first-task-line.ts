import type { Attachment, Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { quoteIntoTaskRoom } from './room-note.ts';
import { ensureTaskRoom } from './task-room.ts';

interface FirstWords {
  text: string;
  attachments?: Attachment[];
  /** The line it was made from. */
  quote?: Message;
  /** Some of the text was pasted. */
  pasted?: boolean;
}

/** Opens a new task's room with what the caller typed; it wakes nobody. Words taken from a line stand as its quote. */
export function firstTaskLine(
  services: Services,
  taskId: string,
  { text, attachments = [], quote, pasted }: FirstWords,
  callerId: string,
): void {
  const write = () => {
    const conversationId = ensureTaskRoom(services, taskId, callerId).id;
    if (quote) quoteIntoTaskRoom(services, taskId, quote);
    if (text && quote?.body.trim() === text) return;
    const body = text || attachments.map(({ name }) => name).join(', ');
    services.chats.send({
      conversationId,
      authorId: callerId,
      body,
      attachments,
      taskId,
      meta: { withTask: true, ...(pasted && { pasted: [{ start: 0, end: body.length }] }) },
      deliver: false,
    });
  };
  guarded(services.log, 'the first line of a new task was not written', write, { taskId });
}
