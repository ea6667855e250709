import { toJson } from '../../../common/columns.ts';
import type { EventName } from '../../../common/events.ts';
import type { Services } from '../../services.ts';
import { readChatNotes } from '../../storage/chats/chat-notes.ts';

/** Of records that the person or an agent can give a file to, and take it from again. */
const naming = [
  'message.created',
  'message.updated',
  'conversation.upserted',
  'task.upserted',
  'schedule.upserted',
  'agent.upserted',
  'person.upserted',
  'knowledge.upserted',
  'calendar.upserted',
  'settings.updated',
] satisfies EventName[];

/** Has each file that something names looked at from then on, so that it goes once nothing does any more. */
export function watchNamedFiles(services: Services): void {
  const { bus, files } = services;
  const watch = (text: string) => files.watch([...new Set(text.match(/\b[0-9a-f]{64}\b/g))]);
  for (const event of naming) bus.on(event, (record) => watch(toJson(record)));
  bus.on('notes.updated', ({ conversationId }) => watch(readChatNotes(services, conversationId).text));
}
