import { systemId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { publishLine } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import { heardText } from '../voices/spoken-lines.ts';

/**
 * A line of the free voice was read out, or somebody spoke over it after so many of its characters. The chat keeps what was
 * heard, and only now the line goes to others.
 */
export function keepHeard(services: Services, line: Message, heardChars = line.body.length): void {
  const { call } = line.meta;
  const body = heardText(line.body, heardChars);
  if (!call || (call.spoken && !call.unheard && body === line.body)) return;
  if (!body) {
    services.chats.removeMessage(line.id, systemId);
    return;
  }
  const { unheard: _, ...known } = call;
  const heard: Message = { ...line, body, meta: { ...line.meta, call: { ...known, spoken: true } } };
  services.chats.messageStore.update(heard);
  publishLine(services, heard, { deliver: !call.spoken, event: 'message.updated' });
  if (body === line.body) return;
  // A turn may have read it already.
  guarded(services.log, 'cut line not heard', () => services.turns.lineChanged(heard, systemId), {
    messageId: line.id,
  });
}

/** No device reads it out: whoever wants to know the answer reads it in the chat, and others get it now. */
export function keepUnheard(services: Services, line: Message): void {
  const { call } = line.meta;
  if (!call || call.spoken) return;
  const left: Message = { ...line, meta: { ...line.meta, call: { ...call, spoken: true, unheard: true } } };
  services.chats.messageStore.update(left);
  publishLine(services, left, { deliver: true, event: 'message.updated' });
}
