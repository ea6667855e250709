import { hash } from 'node:crypto';
import { isId, newId } from '../../../../common/ids.ts';

/** A client id always gives the same id, so that a line sent again finds itself stored. */
export function messageIdFor(chatId: string, clientId: string | undefined, now?: number): string {
  if (!clientId) return newId('msg', now);
  return isId(clientId, 'msg') ? clientId : `msg_${hash('sha256', `${chatId}\n${clientId}`).slice(0, 32)}`;
}

/**
 * The client id of somebody who must not name the lines of others: those of the app, such as a scheduled one, can be
 * guessed, and whoever sent them first would keep them out.
 */
export function ownClientId(sender: string, clientId: string | undefined): string | undefined {
  return clientId && `${sender}:${clientId}`;
}
