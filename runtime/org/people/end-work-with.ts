import { systemId } from '../../../common/ids.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Person } from '../../../common/records/person.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';
import { chatsOfPerson } from '../../storage/people-store.ts';
import { homeBeside } from '../../sync/moves/come-back.ts';
import { agentsClosedTo, worksWithAgent } from '../../visibility/works-with-agent.ts';
import { chatCoalesceKey } from '../delivery/wake-keys.ts';
import { endWakes, stopTurns } from '../taken-away/end-work.ts';

/** What agents do in their chats with a colleague who no longer works with them. */
export function endWorkWith(services: Services, { personId }: { personId: string }): void {
  const { db, chats, wakes } = services;
  for (const [chatId, members] of chats.conversationStore.membersOf([...chatsOfPerson(db, personId)])) {
    for (const agentId of agentsClosedTo(services, personId, chatId, members)) {
      stopTurns(services, { chatId, agentId });
      endWakes(services, { chatId, agentId });
      wakes.cancelKey(agentId, chatCoalesceKey(chatId));
    }
  }
}

/** On a colleague's own PC an agent works for that person, whatever the company says. Without the right to it, it comes home. */
export function bringAgentsHome(services: Services, { personId, before }: { personId: string; before?: Person }): void {
  const { agents, pcs, people } = services;
  const person = people.repo.get(personId);
  if (!before || !person) return;
  for (const agent of agents.list()) {
    const pc = pcs.store.get(agent.deviceId ?? '');
    const isLost = () => worksWithAgent(services, before, agent.id) && !worksWithAgent(services, person, agent.id);
    const home = pc && pcs.memberAt(pc) === personId && isLost() ? homeBeside(services, agent, pc.id) : undefined;
    if (home) agents.update(agent.id, { deviceId: home.self ? null : home.id });
  }
}

/** Below a line that no agent will answer, its writer reads why. */
export function tellClosed(services: Services, { id, authorId, kind }: Message, chat: ChatSummary): void {
  const closed = kind === 'text' ? agentsClosedTo(services, authorId, chat.id, chat.members) : [];
  if (closed.length === 0) return;
  const names = listText(closed.map((id) => services.chats.nameOf(id)));
  const { people } = services;
  const text = `No answer from ${names}: ${people.nameOf(authorId)} may no longer work with them. ${people.ownerName()} can change that.`;
  services.chats.send({
    conversationId: chat.id,
    authorId: systemId,
    kind: 'status',
    body: text,
    meta: { status: { type: 'note', text, details: {} } },
    // Two PCs of the company may get the line from its writer's.
    clientId: `closed:${id}`,
  });
}
