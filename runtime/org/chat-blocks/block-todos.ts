import { appTodoBlocks, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { NewLine } from '../chats/lines/send-line.ts';
import type { ReadSoFar } from '../delivery/read-through.ts';

export function hasTodoBlocks(body: string): boolean {
  return uiBlocksOf(body).length > 0 || appTodoBlocks(body).length > 0;
}

/** Turns the asks and mini-app to-dos of a posted line into to-dos. The line stands, whatever happens here. */
export function ingestBlockTodos(services: Services, line: Message): void {
  if (!hasTodoBlocks(line.body)) return;
  const ingest = () => services.db.tx(() => services.tasks.ingestBlocks(line, uiBlocksOf(line.body)));
  guarded(services.log, 'chat block to-dos failed', ingest, { messageId: line.id });
}

/**
 * Together, or a crash would leave an ask that nobody has as a to-do: the line is not posted a second time. `read`: what its
 * turn had read when it wrote the line; else what it has read by now.
 */
export function sendWithTodos(services: Services, line: NewLine, read?: ReadSoFar): Message {
  return services.db.tx(() => {
    const message = services.chats.send(line);
    services.turns.noteReply(message, read);
    ingestBlockTodos(services, message);
    return message;
  });
}
