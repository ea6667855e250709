import { systemId } from '../../../common/ids.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

interface CallPlace {
  chatId: string;
  callId: string;
}

/** A line of the app itself that the devices of a call read out. */
export function sayInCall(
  { chats, log }: Pick<Services, 'chats' | 'log'>,
  { chatId: conversationId, callId }: CallPlace,
  body: string,
): void {
  const call = { id: callId, participant: 'system', name: 'Tamsel' };
  const post = () => chats.send({ conversationId, authorId: systemId, body, meta: { call }, deliver: false });
  guarded(log, 'no-lane call line not stored', post, { callId });
}

/** No model has answered, and the agent's own work takes longer. */
export function excuseWait(services: Services, place: CallPlace): void {
  const isGerman = services.settings.get().profile.language.startsWith('de');
  const text = isGerman ? 'Einen Moment bitte – die Antwort kommt.' : 'One moment, please – the answer is coming.';
  sayInCall(services, place, text);
}
