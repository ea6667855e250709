import { hash } from 'node:crypto';
import { isId, newId } from '../../../../common/ids.ts';

/** A client id always gives the same id, so that a line sent again finds itself stored. */
export function messageIdFor(chatId: string, clientId: string | undefined, now?: number): string {
  if (!clientId) return newId('msg', now);
  return isId(clientId, 'msg') ? clientId : `msg_${hash('sha256', `${chatId}\n${clientId}`).slice(0, 32)}`;
}
