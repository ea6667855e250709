import { boundCall } from '../../calls/words/nearby-words.ts';
import { boundAsWork, type WordsBound } from '../../models/helper-calls/bound-words.ts';
import type { Services } from '../../services.ts';

/** Where what a recording says may go: no further than what is written in its chat. */
export function boundRecording(services: Services, chatId: string | undefined): WordsBound {
  const members = chatId ? services.chats.members(chatId) : [];
  const agentIds = members.flatMap(({ kind, memberId }) => (kind === 'agent' ? memberId : []));
  return chatId && agentIds.length > 0 ? boundCall(services, chatId, agentIds) : boundAsWork(services);
}
