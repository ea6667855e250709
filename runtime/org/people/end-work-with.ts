import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';
import { chatsOfPerson } from '../../storage/people-store.ts';
import { agentsClosedTo } from '../../visibility/works-with-agent.ts';
import { chatCoalesceKey } from '../delivery/wake-keys.ts';
import { postNote } from '../chats/lines/post-status-line.ts';
import { endWakes, stopTurns } from '../taken-away/end-work.ts';

/** What agents do in their chats with a colleague who no longer works with them. */
export function endWorkWith(services: Services, { personId }: { personId: string }): void {
  for (const chat of services.chats.summaries([...chatsOfPerson(services.db, personId)])) {
    for (const agentId of agentsClosedTo(services, personId, chat)) {
      stopTurns(services, { chatId: chat.id, agentId });
      endWakes(services, { chatId: chat.id, agentId });
      services.wakes.cancelKey(agentId, chatCoalesceKey(chat.id));
    }
  }
}

/** Below a line that no agent will answer, its writer reads why. */
export function tellClosed(services: Services, { authorId, kind }: Message, chat: ChatSummary): void {
  const closed = kind === 'text' ? agentsClosedTo(services, authorId, chat) : [];
  if (closed.length === 0) return;
  const names = listText(closed.map((id) => services.chats.nameOf(id)));
  const { people } = services;
  const text = `No answer from ${names}: ${people.nameOf(authorId)} may no longer work with them. ${people.ownerName()} can change that.`;
  postNote(services, chat.id, text);
}
