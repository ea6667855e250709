import { agentIdsOf } from '../../../../common/chats/members.ts';
import type { Message } from '../../../../common/records/message.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { Arrival } from '../sync-kind.ts';
import { collect } from './collect.ts';

const answeredWithinMs = 3 * dayMs;

/** The agents of this PC answer what was written on a member's PC, or for a member's PC on the company's. */
export function deliverNewLine(services: Services, line: Message, { person, from, first }: Arrival): void {
  const { numbers, delivery } = services;
  const isCeo = (user: number | undefined) => user !== undefined && numbers.user(user)?.role === 'ceo';
  if (person) delivery.onMessage(line);
  else if (!first && isCeo(from.user) && !isCeo(numbers.self()?.user)) deliverSoon(services, line.id);
}

/** Of all lines that came to a chat together, only the newest is still to be answered. */
const deliverSoon = collect('synced lines not delivered', (services, lineIds) => {
  const chatIds = new Set(lineIds.flatMap((id) => services.chats.message(id)?.conversationId ?? []));
  for (const chatId of chatIds) {
    const deliver = () => {
      const line = services.chats.messageStore.lastVisibleLine(chatId);
      if (line && lineIds.includes(line.id) && awaitsAnswer(services, line)) services.delivery.onMessage(line);
    };
    guarded(services.log, 'synced line not delivered', deliver, { conversationId: chatId });
  }
});

function awaitsAnswer({ chats, clock }: Services, { authorKind, createdAt, conversationId, seq }: Message): boolean {
  if (authorKind !== 'human' || createdAt < clock.now() - answeredWithinMs) return false;
  const members = chats.members(conversationId);
  const agentIds = agentIdsOf(members);
  const hasRead = members.some(({ memberId, readSeq }) => agentIds.includes(memberId) && readSeq >= seq);
  return agentIds.length > 0 && !hasRead;
}
