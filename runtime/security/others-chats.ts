import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Services } from '../services.ts';

/** These give an agent's whole journal, with what was said in it. The tool leaves out what is another's. */
const journals = ['agents.log', 'agents.runs'];

/** What two say to each other alone is in no other agent's reach, whatever the method does with their chat. */
export function checkOthersChats({ chats, runs }: Services, agentId: string, method: string, params: JsonObject): void {
  const { conversationId, conversationIds, id, runId } = params;
  if (journals.includes(method) && id !== agentId)
    throw new OstrelError('forbidden', 'What another agent did, I read with my tool agents.log.');
  const ofRun = typeof runId === 'string' ? runs.get(runId)?.conversationId : undefined;
  const ofLine =
    method.startsWith('messages.') && typeof id === 'string' ? chats.message(id)?.conversationId : undefined;
  const named = [conversationId, conversationIds, ofRun, method.startsWith('chats.') ? id : ofLine].flat();
  for (const chatId of named) {
    const chat = typeof chatId === 'string' ? chats.get(chatId) : undefined;
    if (chat?.settings.direct && !chats.isMember(chat.id, agentId))
      throw new OstrelError('forbidden', 'This chat is between two others alone.', {
        details: { conversationId: chat.id },
      });
  }
}
