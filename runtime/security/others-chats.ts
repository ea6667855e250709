import { isDirectChat } from '../../common/chats/direct-pair.ts';
import { OstrelError } from '../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';
import type { Services } from '../services.ts';
import { CallReader } from '../turns/reader/call-reader.ts';
import { ceoSeesChat } from '../visibility/ceo-chats.ts';

type Chats = Pick<Services, 'chats' | 'db'>;

/** These give an agent's whole journal, with what was said in it. The tool leaves out what is another's. */
const journals = ['agents.log', 'agents.runs'];

/**
 * What two say to each other alone is in no other agent's reach. A script, which names no agent, reads only what the
 * whole company may read.
 */
export function isChatClosed({ chats, db }: Chats, agentId: string | undefined, chatId: string): boolean {
  const chat = chats.get(chatId);
  if (!chat) return false;
  return agentId ? isDirectChat(chat) && !chats.isMember(chatId, agentId) : !ceoSeesChat(db, chatId);
}

/** Refuses a call that names such a chat, one of its lines or a turn in it, whatever the method does with them. */
export function checkOthersChats(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  agentId: string | undefined,
  method: string,
  params: JsonObject,
): void {
  const { chats, runs } = services;
  const { conversationId, conversationIds, messageId, messageIds, id, runId } = params;
  if (journals.includes(method) && id !== agentId)
    throw new OstrelError('forbidden', 'What another agent did, I read with my tool agents.log.');
  const ofRun = typeof runId === 'string' ? runs.get(runId)?.conversationId : undefined;
  const lines = [messageId, messageIds, method.startsWith('messages.') ? id : undefined].flat();
  const ofLines = lines.map((line) => (typeof line === 'string' ? chats.message(line)?.conversationId : undefined));
  const named = [conversationId, conversationIds, ofRun, ofLines, method.startsWith('chats.') ? id : undefined].flat();
  for (const chatId of named) {
    if (typeof chatId !== 'string' || !isChatClosed(services, agentId, chatId)) continue;
    const reason = agentId
      ? 'This chat is between two others alone.'
      : 'A call that names no agent reads only chats that are open to the whole company.';
    throw new OstrelError('forbidden', reason, { details: { conversationId: chatId } });
  }
}

/** The chat whose words an event carries. To-dos are open to all who work here, wherever they were written. */
function chatOfEvent(event: string, data: unknown): unknown {
  if (!isPlainObject(data) || event.startsWith('task.')) return undefined;
  return event.startsWith('conversation.') ? data.id : data.conversationId;
}

const scriptTopics = /^(?:chats|tasks|chat:.+)$/;
const scriptEvents = /^(?:message|conversation|notes|task)\./;

/** Whether an agent's or a script's connection may follow the topic. */
export function mayFollow(services: Chats, agentId: string | undefined, topic: string): boolean {
  const [kind, id = ''] = topic.split(/:(.*)/s);
  if (kind === 'chat') return !isChatClosed(services, agentId, id);
  return agentId ? kind !== 'runs' || id === agentId : scriptTopics.test(topic);
}

/** Decided for each event anew: a chat can become private, and many topics carry words of chats. */
export function mayHear(
  services: ConstructorParameters<typeof CallReader>[0],
  agentId: string | undefined,
  event: string,
  data: unknown,
): boolean {
  // Of calls they learn by their turns.
  if (event.startsWith('calls.') || (!agentId && !scriptEvents.test(event))) return false;
  const chatId = chatOfEvent(event, data);
  if (typeof chatId === 'string' && isChatClosed(services, agentId, chatId)) return false;
  return !isPlainObject(data) || !new CallReader(services, { agentId }).isClosed(data);
}
