import { agentIdsOf } from '../../../../common/chats/members.ts';
import type { Message } from '../../../../common/records/message.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { unarchiveForLine } from '../../../org/chats/archiving.ts';
import type { Services } from '../../../services.ts';
import { companyPcOf } from '../../../visibility/company-chats.ts';
import type { Arrival } from '../sync-kind.ts';
import type { CollectNeeds } from './collect.ts';
import { collect } from './collect.ts';

const answeredWithinMs = 3 * dayMs;

/**
 * The agents of this PC answer what a member wrote on a PC of their own, and on a member's PC what came for them. One that
 * is still being written comes here again when it is finished.
 */
export function deliverNewLine(services: CollectNeeds, line: Message, { personId, from, first }: Arrival): void {
  if (line.state === 'streaming') return;
  if (personId) {
    unarchive(services, line);
    services.delivery.onMessage(line);
  } else if (!first) {
    unarchiveSoon(services, line);
    noteSoon(services, line);
    if (line.authorKind === 'human') deliverSoon(services, { line, writer: from.user });
  }
}

function unarchive(services: Pick<Services, 'clock' | 'log' | 'chats'>, line: Message): void {
  guarded(services.log, 'chat not unarchived', () => unarchiveForLine(services, line), { messageId: line.id });
}

/** Chats of the company alone: between the person's own PCs, whether they have archived a chat travels by itself. */
const unarchiveSoon = collect<Message>('synced chats not unarchived', (services, lines) => {
  const chatIds = [...new Set(lines.map(({ conversationId }) => conversationId))];
  const companys = new Set(chatIds.filter((id) => companyPcOf(services, id)));
  for (const line of lines) if (companys.has(line.conversationId)) unarchive(services, line);
});

/** What the turns did that wrote the lines may come along with them. */
const noteSoon = collect<Message>('synced lines not counted', ({ delivery }, lines) => {
  for (const line of lines) delivery.deliveredElsewhere(line);
});

/** Of all lines that came to a chat together, only the newest is still to be answered. */
const deliverSoon = collect<{ line: Message; writer: number }>('synced lines not delivered', (services, arrived) => {
  const { numbers, chats, delivery, log } = services;
  const isCeo = (user = 0) => numbers.user(user)?.role === 'ceo';
  if (isCeo(numbers.self()?.user) || !isCeo(arrived[0]?.writer)) return;
  for (const conversationId of new Set(arrived.map(({ line }) => line.conversationId))) {
    const deliver = () => {
      const newest = chats.messageStore.lastVisibleLine(conversationId);
      const isNew = arrived.some(({ line }) => line.id === newest?.id);
      // The company's PC has told this one's person of it.
      if (newest && isNew && awaitsAnswer(services, newest)) delivery.deliver(newest, false);
    };
    guarded(log, 'synced line not delivered', deliver, { conversationId });
  }
});

/** Of an agent of this PC: the company's wakes its own. */
function awaitsAnswer(
  { chats, clock, pcs }: Pick<Services, 'clock' | 'pcs' | 'chats'>,
  { createdAt, conversationId, seq }: Message,
): boolean {
  const members = chats.members(conversationId);
  const agentIds = agentIdsOf(members).filter((id) => !pcs.agentElsewhere(id));
  const hasRead = members.some(({ memberId, readSeq }) => agentIds.includes(memberId) && readSeq >= seq);
  return agentIds.length > 0 && !hasRead && createdAt >= clock.now() - answeredWithinMs;
}
